import { continuesRun, groupPart, sameDay } from '../../../lib/chat'
import type { Message, MessageId } from '../../../lib/room/records'

const NUMBERS_PER_BLOCK = 64

export interface TimelineRow {
  id: MessageId
  /** By the message's number, so that a row stays in its block when others come before it. */
  block: number
  message: Message
  startsDay: boolean
  /** The "New" line stands before it. */
  startsNew: boolean
  /** It shares the face, name and time of the message before it. */
  continued: boolean
}

export function timelineRows(messages: Message[], divider: MessageId | undefined): TimelineRow[] {
  let block = -1
  return messages.map((message, index) => {
    if (message.seq !== undefined) block = Math.floor(message.seq / NUMBERS_PER_BLOCK)
    const before = messages[index - 1]
    const startsDay = !before || !sameDay(before.postedAt, message.postedAt)
    const startsNew = message.messageId === divider
    const continued = !startsNew && continuesRun(before && groupPart(before), groupPart(message))
    return { id: message.messageId, block, message, startsDay, startsNew, continued }
  })
}
