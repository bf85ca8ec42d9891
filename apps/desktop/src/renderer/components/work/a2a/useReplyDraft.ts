import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { type KeyboardEvent, useRef, useSyncExternalStore } from 'react'
import { unsentText } from '../../../lib/preferences/unsent'
import { useActOnce, useSession } from '../../../lib/session'

const COMPOSING_KEY_CODE = 229

/** The text of a box that writes to an outside agent. What is typed while a reply is under way stays. */
export function useReplyDraft(runId: Id<'runs'>) {
  const unsent = unsentText(useSession().me.memberId, `run ${runId}`)
  const text = useSyncExternalStore(unsent.subscribe, unsent.read)
  const edits = useRef(0)
  const [reply, isSending] = useActOnce(api.runs.reply, { success: 'Sent' })
  const isBlank = text.trim() === ''

  /** Gives the run that took the reply, if the box was emptied for it. */
  async function send(): Promise<Id<'runs'> | undefined> {
    const editsBefore = edits.current
    const answer = isBlank ? undefined : await reply({ runId, text: text.trim() })
    if (!answer || edits.current !== editsBefore) return undefined
    unsent.write('')
    return answer.runId
  }

  function onChange({ target }: { target: { value: string } }) {
    edits.current++
    unsent.write(target.value)
  }

  return { box: { value: text, onChange }, isBlank, isSending, send }
}

/** Not the Enter that ends the composing of a word. */
export function isEnter({ key, nativeEvent }: KeyboardEvent): boolean {
  return key === 'Enter' && !nativeEvent.isComposing && nativeEvent.keyCode !== COMPOSING_KEY_CODE
}
