import { hasMentionSign, type MentionToken, mentionTokens } from '@varlo/backend/lib/mentionTokens'
import type { NameOf } from '../../../lib/chat'
import { element, matchesIn, replaceInText } from './textNodes'

const EVERYONE = /(?<=^|[\s>(]|[^\p{ASCII}\p{LC}])[@＠]everyone\b(?!\/\w)/gu

export interface MentionNames {
  nameOf: NameOf
  runName?: NameOf
  me: string
  /** From a channel's name in lower case to its id. */
  channels?: ReadonlyMap<string, string>
}

/** A token that can't be named stays as it is, so that nothing of the body is lost. */
export function markMentions(root: DocumentFragment, names: MentionNames): void {
  replaceInText(root, (text) => {
    if (!hasMentionSign(text.data)) return []
    const named = mentionTokens(text.data).flatMap((token) => {
      const node = markFor(token, names)
      return node ? [{ start: token.start, length: token.text.length, node }] : []
    })
    const everyone = matchesIn(text, EVERYONE, (written) =>
      text.parentElement?.closest('code, pre')
        ? undefined
        : element('mark', written, { dir: 'auto', 'data-mention': 'everyone' }),
    )
    return [...named, ...everyone].sort((one, other) => one.start - other.start)
  })
}

function markFor({ id, run }: MentionToken, { nameOf, runName, me }: MentionNames): HTMLElement | undefined {
  const name = run ? runName?.(id) : nameOf(id)
  if (!name) return undefined
  if (run) return element('button', `@${name}`, { type: 'button', dir: 'auto', 'data-mention': 'run', 'data-run': id })
  return element('mark', `@${name}`, { dir: 'auto', 'data-mention': id === me ? 'me' : 'member' })
}
