import { api } from '@varlo/backend/api'
import { useRef, useSyncExternalStore } from 'react'
import { useFileUploads } from '../../components/composer/useUploads'
import { keyToSend, NO_WORDS, unsentWords } from '../../lib/chat/unsentWords'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { useAct, useSession } from '../../lib/session'
import type { ThreadFacts } from './threadFacts'

export type Draft = ReturnType<typeof useDraft>

/** What is in the box. The driver sends it, with its files; anyone else suggests it. */
export function useDraft({ run: { runId }, thread, isDriver, isReachable }: ThreadFacts) {
  const unsent = unsentWords(useSession().me.memberId, `thread ${runId}`)
  const { text: written } = useSyncExternalStore(unsent.subscribe, unsent.read)
  const edits = useRef(0)
  const uploads = useFileUploads()
  const [alone, isSending] = useOneAtATime()
  const send = useAct(api.threads.send)
  const suggest = useAct(api.threads.suggest, { success: 'Suggested' })
  const takesFiles = isDriver && thread.takesFiles
  const files = takesFiles ? uploads.ready : []
  const isUploading = takesFiles && uploads.uploading
  const text = written.trim()
  const isReady = isReachable && !isUploading && (text !== '' || files.length > 0)

  async function submit(): Promise<void> {
    const attachments = files.length > 0 ? files.map(({ uploaded }) => uploaded) : undefined
    const call = async () =>
      isDriver
        ? send({ runId, text, attachments, idempotencyKey: keyToSend(unsent, text, attachments) })
        : suggest({ runId, text })
    // Text that was typed during a send isn't the text that was sent.
    const editsBefore = edits.current
    if (!isReady || !(await alone(call))) return
    if (edits.current === editsBefore) unsent.write(NO_WORDS)
    uploads.dropThumbs(files)
    uploads.setPending((all) =>
      all.filter(({ key, status }) => status !== 'failed' && !files.some((file) => file.key === key)),
    )
  }

  return {
    text: written,
    unsent,
    type(next: string) {
      edits.current++
      unsent.write({ text: next })
    },
    uploads: takesFiles ? uploads : undefined,
    isUploading,
    canSend: isReady && !isSending,
    submit,
  }
}
