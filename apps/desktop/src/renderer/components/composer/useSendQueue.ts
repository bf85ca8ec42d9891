import { api } from '@varlo/backend/api'
import { encodeMentions, type Mentionable } from '@varlo/backend/lib/mentions'
import { hasMentionSign } from '@varlo/backend/lib/mentionTokens'
import { useLayoutEffect, useRef, useSyncExternalStore } from 'react'
import { sentAs } from '../../lib/chat/sentAs'
import type { ChannelId, MessageId } from '../../lib/room/records'
import { type TeamArgs, useAct } from '../../lib/session'
import { useMentionableRuns } from '../chat/useMentionableRuns'
import type { Box, BoxDraft } from './drafts'
import type { ReadyFile, Uploads } from './useUploads'

export interface Sending {
  channelId: ChannelId
  /** The thread's first message: the box writes replies. */
  replyTo?: MessageId
  members: Mentionable[]
  /** Warnings, shown above the box. A post made while they show acknowledges them. */
  notes?: string[]
  /** Nothing may be sent yet. */
  waiting?: boolean
  /** Runs when the person sends. */
  onSend?: () => void
  /** Runs after each send that the room has taken. */
  onSent?: () => void
}

/** A send clears the box at once, goes out behind the box's earlier ones, and comes back when it is refused. */
export function useSendQueue(box: Box, sending: Sending, uploads: Uploads) {
  const draft = useSyncExternalStore(box.draft.subscribe, box.draft.read)
  const { runs, fetchRuns } = useMentionableRuns(sending.channelId, draft.body !== '')
  const post = useAct(api.messages.post)
  const canSend = !sending.waiting && !uploads.uploading && (draft.body.trim() !== '' || uploads.ready.length > 0)

  // Until the next drawing, a second press would find the same text and files.
  const hasJustSent = useRef(false)
  useLayoutEffect(() => {
    hasJustSent.current = false
  })

  function send() {
    if (!canSend || hasJustSent.current) return
    hasJustSent.current = true
    const files = uploads.ready
    const mentionableRuns = hasMentionSign(draft.body) ? fetchRuns() : []
    const { sentAs: before, ...content } = draft
    const uploaded = files.map((file) => file.uploaded)
    const sent = { ...content, sentAs: sentAs(content, before, uploaded) }
    const onAnswer = box.send(sent)
    uploads.setPending([])
    sending.onSend?.()
    box.queue = box.queue.then(async () => {
      const members = [...sending.members, ...(await mentionableRuns)]
      const isPosted = (await post(postOf({ ...sending, members }, sent, files))) !== undefined
      onAnswer(isPosted)
      if (isPosted) {
        uploads.dropThumbs(files)
        sending.onSent?.()
      } else uploads.setPending((now) => [...files, ...now])
    })
  }

  const change = (fields: Partial<BoxDraft>) => box.draft.write({ ...box.draft.read(), ...fields, sentAs: undefined })
  return { draft, change, canSend, send, mentionables: [...sending.members, ...runs] }
}

/** Whom a message addresses, the room reads from its body. */
function postOf(sending: Sending, draft: BoxDraft, files: ReadyFile[]): TeamArgs<typeof api.messages.post> {
  const { channelId, replyTo, members, notes = [] } = sending
  const { body, picks, format, refs, alsoSend } = draft
  return {
    channelId,
    body: format === 'markdown' ? encodeMentions(body, members, picks).body : body,
    format,
    replyTo,
    alsoInChannel: alsoSend || undefined,
    mentionedTasks: refs.filter((ref) => ref.kind === 'task').map(({ id }) => id),
    mentionedRuns: refs.filter((ref) => ref.kind === 'run').map(({ id }) => id),
    attachments: files.length > 0 ? files.map(({ uploaded }) => uploaded) : undefined,
    acknowledgeWarning: notes.length > 0 || undefined,
    idempotencyKey: draft.sentAs?.key,
  }
}
