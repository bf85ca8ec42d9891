import { api } from '@varlo/backend/api'
import { useEffect, useMemo, useState } from 'react'
import { keepUntilTaken, type Words } from '../../../lib/chat/unsentWords'
import { fieldOf } from '../../../lib/react/store'
import type { CommentPin, CommentThread, FileId } from '../../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../../lib/session'
import { unsentComment, useUnsentReplies } from './unsentComments'
import type { ViewerPins } from './viewerPins'

export type CommentStatus = 'open' | 'resolved'
export type Comments = ReturnType<typeof useComments>

/** A comment that is no longer open, with one's unsent reply. */
export type LeftThread = CommentThread & { isDeleted?: boolean }

interface Choices {
  status: CommentStatus
  selected?: string
  placing?: boolean
  draft?: CommentPin
}

/** What the rail and the viewer of one open file share; a deleted file has no comments. `saveFile` brings the room's text up to what is shown. */
export function useComments(fileId: FileId | undefined, saveFile: () => Promise<void> | undefined) {
  const { me } = useSession()
  const written = unsentComment(me.memberId, fileId)
  const unsentPin = fieldOf(written, 'pin')
  const [{ status, selected, placing = false, draft }, setChoices] = useState<Choices>(() => ({
    status: 'open',
    draft: written.read().text === '' ? undefined : unsentPin.read(),
  }))
  const change = (fields: Partial<Choices>) => setChoices((before) => ({ ...before, ...fields }))
  const [isFound, setIsFound] = useState<Record<string, boolean>>({})
  const open = useZozuQuery(api.comments.list, fileId ? { fileId } : 'skip')
  const replied = useUnsentReplies(me.memberId, fileId)
  const gone = open ? replied.filter(({ commentId }) => !open.some((thread) => thread.commentId === commentId)) : []
  const wantsResolved = status === 'resolved' || gone.length > 0
  const resolved = useZozuQuery(api.comments.list, fileId && wantsResolved ? { fileId, status: 'resolved' } : 'skip')
  const threads = status === 'open' ? open : resolved
  const pins = useMemo(
    () => threads?.map(({ commentId, pin }, index) => ({ commentId, n: index + 1, pin })) ?? [],
    [threads],
  )
  const add = useAct(api.comments.add)

  useEffect(() => {
    if (!placing) return
    const stop = ({ key }: KeyboardEvent) => key === 'Escape' && setChoices((before) => ({ ...before, placing: false }))
    window.addEventListener('keydown', stop, { capture: true })
    return () => window.removeEventListener('keydown', stop, { capture: true })
  }, [placing])

  /** The new comment's words. */
  const unsent = { ...written, write: (words: Words) => written.write({ ...words, pin: written.read().pin }) }

  /**
   * Resolves to whether its box is done: whoever has typed on or chosen another place meanwhile writes a further comment
   * there.
   */
  async function comment(pin: CommentPin, body: string, idempotencyKey: string): Promise<boolean> {
    const placedAt = unsentPin.read()
    const added = await keepUntilTaken(unsent, body, async () => {
      if (pin.kind === 'text') await saveFile()
      return fileId && add({ fileId, body, pin, idempotencyKey })
    })
    if (!added || written.read().text !== '' || unsentPin.read() !== placedAt) return false
    leavePlace()
    change({ status: 'open', selected: added.commentId })
    return true
  }

  function select(commentId: string | undefined): void {
    change({ selected: commentId })
    // A look at another comment leaves the one that is being written at its place.
    if (written.read().text === '') leavePlace()
  }
  function leavePlace(): void {
    unsentPin.write(undefined)
    change({ draft: undefined })
  }
  const onPlace = (pin: CommentPin) => {
    // The same words at another place are another comment.
    written.write({ text: written.read().text, pin })
    change({ placing: false, draft: pin, selected: undefined })
  }
  const viewerPins: ViewerPins = { pins, selected, draft, placing, onPlace, onSelect: select }
  return {
    viewerPins,
    threads,
    /** Those that a teammate has resolved or deleted while a reply to them was being written, as far as that is known. */
    left: status === 'open' ? gone.map((thread) => stateOf(thread, resolved)) : [],
    fileId,
    status,
    openCount: open?.length ?? 0,
    /** Only what a Doc's editor has looked for counts as lost. */
    isDetached: (commentId: string, pin: CommentPin) => pin.kind === 'text' && isFound[commentId] === false,
    /** Of the comments that are listed: any other stays as it was. */
    setFound(ids: string[]) {
      const now = pins.map(({ commentId }) => [commentId, ids.includes(commentId)])
      setIsFound((before) => ({ ...before, ...Object.fromEntries(now) }))
    },
    select,
    comment,
    showList: (next: CommentStatus) => change({ status: next, selected: undefined }),
    startPin: () => setChoices({ status: 'open', placing: true }),
    cancelPin() {
      leavePlace()
      change({ placing: false })
    },
    unsent,
  }
}

function stateOf(thread: CommentThread, resolved: CommentThread[] | undefined): LeftThread {
  const now = resolved?.find(({ commentId }) => commentId === thread.commentId)
  return now ?? { ...thread, isDeleted: resolved !== undefined }
}
