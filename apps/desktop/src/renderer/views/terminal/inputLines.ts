import { groupInput, type InputEntry, showReply, showTyped } from '../../lib/states'

const SHOWN_CHARS = 120

interface LoggedInput extends InputEntry {
  by: { memberId: string; name: string }
  suggestedBy?: { name: string }
}

export interface InputLine {
  at: number
  who: string
  what: string
  isReply: boolean
  suggestedBy?: string
}

/** The input log, which comes newest first, as the lines of "Who typed what", oldest first. */
export function inputLines(entries: readonly LoggedInput[], me: string): InputLine[] {
  return groupInput(entries)
    .reverse()
    .flatMap(({ at, by, data, kind, suggestedBy }) => {
      const isReply = kind === 'reply'
      const isLegacy = kind === undefined
      const shown = isReply ? showReply(data) : showTyped(data, isLegacy)
      if (isLegacy && !shown) return []
      const [person, screen] = by.memberId === me ? ['You', 'Your screen'] : [by.name, `${by.name}'s screen`]
      const what = [...shown.slice(0, 2 * SHOWN_CHARS)].slice(0, SHOWN_CHARS).join('')
      return { at, who: isReply ? screen : person, what, isReply, suggestedBy: suggestedBy?.name }
    })
}
