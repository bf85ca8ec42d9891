import { api } from '@varlo/backend/api'
import { useEffect, useMemo, useState } from 'react'
import type { Store } from '../../../lib/react/store'
import { unsentText } from '../../../lib/react/unsentText'
import type { CommentPin, FileId } from '../../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../../lib/session'
import type { ViewerPins } from './viewerPins'

export type CommentStatus = 'open' | 'resolved'
export type Comments = ReturnType<typeof useComments>

interface Choices {
  status: CommentStatus
  selected?: string
  placing?: boolean
  draft?: CommentPin
}

/** Where the new comment stands whose text wasn't sent. */
const unsentPins = new WeakMap<Store<string>, CommentPin>()

/** What the rail and the viewer of one open file share; a deleted file has no comments. `saveFile` brings the room's text up to what is shown. */
export function useComments(fileId: FileId | undefined, saveFile: () => Promise<void> | undefined) {
  const { me } = useSession()
  const unsent = unsentText(`comment ${fileId} ${me.memberId}`)
  const [{ status, selected, placing = false, draft }, setChoices] = useState<Choices>(() => ({
    status: 'open',
    draft: unsent.read() === '' ? undefined : unsentPins.get(unsent),
  }))
  const change = (fields: Partial<Choices>) => setChoices((before) => ({ ...before, ...fields }))
  const [found, setFound] = useState<string[]>()
  const open = useZozuQuery(api.comments.list, fileId ? { fileId } : 'skip')
  const resolved = useZozuQuery(api.comments.list, fileId && status === 'resolved' ? { fileId, status } : 'skip')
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

  async function comment(pin: CommentPin, body: string): Promise<boolean> {
    if (pin.kind === 'text') await saveFile()
    const added = fileId && (await add({ fileId, body, pin }))
    if (added) unsentPins.delete(unsent)
    if (added) change({ status: 'open', selected: added.commentId, draft: undefined })
    return added !== undefined
  }

  const select = (commentId: string | undefined) => change({ selected: commentId, draft: undefined })
  const onPlace = (pin: CommentPin) => {
    unsentPins.set(unsent, pin)
    change({ placing: false, draft: pin, selected: undefined })
  }
  const viewerPins: ViewerPins = { pins, selected, draft, placing, onPlace, onSelect: select }
  return {
    viewerPins,
    threads,
    status,
    openCount: open?.length ?? 0,
    /** Until a Doc's editor has reported, no comment counts as having lost its passage. */
    isDetached: (commentId: string, pin: CommentPin) => pin.kind === 'text' && found?.includes(commentId) === false,
    setFound,
    select,
    comment,
    showList: (next: CommentStatus) => change({ status: next, selected: undefined }),
    startPin: () => setChoices({ status: 'open', placing: true }),
    cancelPin() {
      unsentPins.delete(unsent)
      change({ placing: false, draft: undefined })
    },
    /** The new comment's text. */
    unsent,
  }
}
