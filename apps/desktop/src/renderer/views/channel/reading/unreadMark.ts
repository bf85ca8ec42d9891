import { wroteIt } from '../../../lib/chat'
import type { MemberId, Message, MessageId } from '../../../lib/room/records'

type Numbered = Pick<Message, 'messageId' | 'seq' | 'author' | 'asRun'>

/** Where the "New" line stands: before a message, or somewhere above the loaded ones. */
export function unreadMark(
  messages: Numbered[],
  readSeq: number,
  me: MemberId,
  isExhausted: boolean,
): { before?: MessageId; above?: true } {
  const first = messages.find((message) => isPast(message, readSeq))
  if (!first) return {}
  if (!isExhausted && !reachesBackTo(messages, readSeq)) return { above: true }
  return wroteIt(first, me) ? {} : { before: first.messageId }
}

export function reachesBackTo(messages: Numbered[], readSeq: number): boolean {
  return messages.some(({ seq }) => seq !== undefined && seq <= readSeq)
}

export function firstUnreadReply(replies: Numbered[], readSeq: number, me: MemberId): MessageId | undefined {
  return replies.find((reply) => isPast(reply, readSeq) && !wroteIt(reply, me))?.messageId
}

export function countUnread(messages: Numbered[], readSeq: number, me: MemberId): number {
  return messages.filter((message) => isPast(message, readSeq) && !wroteIt(message, me)).length
}

/** The room's own lines have no number, and never count. */
function isPast({ seq }: Numbered, readSeq: number): boolean {
  return seq !== undefined && seq > readSeq
}
