import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { type KeyboardEvent, useRef, useSyncExternalStore } from 'react'
import { keyToSend, NO_WORDS, unsentWords } from '../../../lib/chat/unsentWords'
import { useActOnce, useSession } from '../../../lib/session'

const COMPOSING_KEY_CODE = 229

/**
 * The text of a box that writes to an outside agent. What is typed while a reply is under way stays. Where the box belongs
 * to one question of the run, so do its words: they would answer the next one.
 */
export function useReplyDraft(runId: Id<'runs'>, question?: number) {
  const place = question === undefined ? `run ${runId}` : `run ${runId} ${question}`
  const unsent = unsentWords(useSession().me.memberId, place)
  const { text } = useSyncExternalStore(unsent.subscribe, unsent.read)
  const edits = useRef(0)
  const [reply, isSending] = useActOnce(api.runs.reply, { success: 'Sent' })
  const isBlank = text.trim() === ''

  /** Gives the run that took the reply, if the box was emptied for it. */
  async function send(): Promise<Id<'runs'> | undefined> {
    if (isBlank) return undefined
    const editsBefore = edits.current
    const answer = await reply({ runId, text: text.trim(), idempotencyKey: keyToSend(unsent, text.trim()) })
    if (!answer || edits.current !== editsBefore) return undefined
    unsent.write(NO_WORDS)
    return answer.runId
  }

  function onChange({ target }: { target: { value: string } }) {
    edits.current++
    unsent.write({ text: target.value })
  }

  return { box: { value: text, onChange }, isBlank, isSending, send }
}

/** Not the Enter that ends the composing of a word. */
export function isEnter({ key, nativeEvent }: KeyboardEvent): boolean {
  return key === 'Enter' && !nativeEvent.isComposing && nativeEvent.keyCode !== COMPOSING_KEY_CODE
}
