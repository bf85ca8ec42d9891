import { api } from '@varlo/backend/api'
import { useSyncExternalStore } from 'react'
import { useFileUploads } from '../../components/composer/useUploads'
import { keepUntilTaken, keyToSend, unsentWords } from '../../lib/chat/unsentWords'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { useAct, useSession } from '../../lib/session'
import type { ThreadFacts } from './threadFacts'

export type Draft = ReturnType<typeof useDraft>

/** What is in the box. The driver sends it, with its files; anyone else suggests it. */
export function useDraft({ run: { runId }, thread, isDriver, isReachable }: ThreadFacts) {
  const unsent = unsentWords(useSession().me.memberId, `thread ${runId}`)
  const { text: written } = useSyncExternalStore(unsent.subscribe, unsent.read)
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
    if (!isReady || !(await alone(() => keepUntilTaken(unsent, written, call)))) return
    uploads.dropThumbs(files)
    uploads.setPending((all) =>
      all.filter(({ key, status }) => status !== 'failed' && !files.some((file) => file.key === key)),
    )
  }

  return {
    text: written,
    unsent,
    type: (next: string) => unsent.write({ text: next }),
    uploads: takesFiles ? uploads : undefined,
    isUploading,
    canSend: isReady && !isSending,
    submit,
  }
}
