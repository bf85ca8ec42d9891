import { useLayoutEffect, useRef, useState } from 'react'
import type { ListPlace } from '../../components/chat/list/listPlace'
import { isHere } from '../../lib/people/isHere'
import type { Channel, MessageId } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { unreadMark } from './reading/unreadMark'
import type { ShownMessages } from './useShownMessages'

/** Older pages load by themselves up to this many messages, to reach the first unread one. */
const AUTO_UNREAD = 400
// The most that the room gives at once: the reader waits for each page in turn.
const SEEKING_PAGE = 100
const UNDER_TOP_PX = 48
const NO_DIVIDER = Number.POSITIVE_INFINITY

export interface Divider {
  /** The message that the "New" line stands before. */
  before: MessageId | undefined
  /** The unread messages go on above the loaded ones. */
  isAbove: boolean
  /** It is known where the list opens: drawn sooner, it would be seen at one place and then jump to another. */
  isListReady: boolean
  jumpTo(): void
  /** Without a number it goes. The list stays where it is. */
  moveAfter(seq?: number): void
}

/** The "New" line stays where the reader had stopped when the view opened, however far they read on. */
export function useDivider(channel: Channel | undefined, shown: ShownMessages, place: ListPlace): Divider {
  const { me } = useSession()
  const { messages, mode, paging, hasOlder, isOpeningAtMessage, arrival } = shown
  const [readAtOpen, setReadAtOpen] = useState<number>()
  if (channel && readAtOpen === undefined) setReadAtOpen(channel.unread > 0 ? channel.readSeq : NO_DIVIDER)
  const { before, above = false } = unreadMark(messages, readAtOpen ?? NO_DIVIDER, me.memberId, !hasOlder)

  const isSeeking = above && mode === 'live' && messages.length < AUTO_UNREAD
  useLayoutEffect(() => {
    if (isSeeking) shown.loadOlder(SEEKING_PAGE)
  })

  const [isListReady, setListReady] = useState(false)
  const isKnown = readAtOpen !== undefined && paging !== 'LoadingFirstPage'
  if (!isListReady && isKnown && (isOpeningAtMessage ? arrival : !isSeeking)) setListReady(true)

  const isPlaced = useRef(false)
  const jumpTo = () => before && place.toRow(before, UNDER_TOP_PX)
  useLayoutEffect(() => {
    // Whoever was led to a message wants to stay there.
    if (arrival) isPlaced.current = true
    if (isPlaced.current || !isListReady || !before || isOpeningAtMessage) return
    isPlaced.current = true
    jumpTo()
  })

  function moveAfter(seq = NO_DIVIDER) {
    isPlaced.current = true
    setReadAtOpen(seq)
  }

  const newestId = mode === 'live' ? messages.at(-1)?.messageId : undefined
  const knownNewestId = useRef(newestId)
  useLayoutEffect(() => {
    const lastId = knownNewestId.current
    knownNewestId.current = newestId
    if (!lastId || !newestId || newestId === lastId || !channel) return
    const last = messages.find(({ messageId }) => messageId === lastId)
    // What was read before the person left is old, wherever the line stood until then.
    const cameAway = !isHere() && (last?.seq ?? 0) <= channel.readSeq
    if (cameAway || (!place.isAtEnd && readAtOpen === NO_DIVIDER)) moveAfter(channel.readSeq)
  })

  return { before, isAbove: above, isListReady, jumpTo, moveAfter }
}
