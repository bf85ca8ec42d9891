import type { Message, MessageId } from '../../../lib/room/records'
import type { PaneRow } from './readThrough'

// A sliver at the list's edge doesn't count as seen.
const EDGE_PX = 4

/** Those of a list's messages that lie past the read point, each with whether it is on screen. */
export function paneOf(
  list: HTMLElement | null,
  messages: Message[],
  readSeq: number,
): PaneRow<MessageId>[] | undefined {
  if (!list?.clientHeight) return undefined
  const view = list.getBoundingClientRect()
  const shown = new Set<number>()
  for (const row of list.querySelectorAll<HTMLElement>('[data-message-id][data-seq]')) {
    const seq = Number(row.dataset.seq)
    if (seq <= readSeq) continue
    const { top, bottom } = row.getBoundingClientRect()
    if (top < view.bottom - EDGE_PX && bottom > view.top + EDGE_PX) shown.add(seq)
  }
  return messages.flatMap(({ messageId, seq = 0 }) =>
    seq > readSeq ? [{ messageId, seq, isShown: shown.has(seq) }] : [],
  )
}
