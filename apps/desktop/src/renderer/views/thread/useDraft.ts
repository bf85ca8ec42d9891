import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { useFileUploads } from '../../components/composer/useUploads'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { useAct } from '../../lib/session'
import type { ThreadFacts } from './threadFacts'

export type Draft = ReturnType<typeof useDraft>

/** What is in the box. The driver sends it, with its files; anyone else suggests it. */
export function useDraft({ run: { runId }, thread, isDriver, isReachable }: ThreadFacts) {
  // A new object at every change, so that text which was typed during a send isn't taken for the text that was sent.
  const [typed, setTyped] = useState({ text: '' })
  const uploads = useFileUploads()
  const [alone, isSending] = useOneAtATime()
  const send = useAct(api.threads.send)
  const suggest = useAct(api.threads.suggest, { success: 'Suggested' })
  const takesFiles = isDriver && thread.takesFiles
  const files = takesFiles ? uploads.ready : []
  const isUploading = takesFiles && uploads.uploading
  const text = typed.text.trim()
  const isReady = isReachable && !isUploading && (text !== '' || files.length > 0)

  async function submit(): Promise<void> {
    const attachments = files.length > 0 ? files.map(({ uploaded }) => uploaded) : undefined
    const call = async () => (isDriver ? send({ runId, text, attachments }) : suggest({ runId, text }))
    if (!isReady || !(await alone(call))) return
    setTyped((present) => (present === typed ? { text: '' } : present))
    uploads.dropThumbs(files)
    uploads.setPending((all) =>
      all.filter(({ key, status }) => status !== 'failed' && !files.some((file) => file.key === key)),
    )
  }

  return {
    text: typed.text,
    type: (next: string) => setTyped({ text: next }),
    uploads: takesFiles ? uploads : undefined,
    isUploading,
    canSend: isReady && !isSending,
    submit,
  }
}
