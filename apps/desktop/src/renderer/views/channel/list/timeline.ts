import { continuesRun, groupPart, sameDay } from '../../../lib/chat'
import type { Message, MessageId } from '../../../lib/records'

export interface TimelineRow {
  id: MessageId
  message: Message
  startsDay: boolean
  /** The "New" line stands before it. */
  startsNew: boolean
  /** It shares the face, name and time of the message before it. */
  continued: boolean
}

export function timelineRows(messages: Message[], divider: MessageId | undefined): TimelineRow[] {
  return messages.map((message, index) => {
    const before = messages[index - 1]
    const startsDay = !before || !sameDay(before.postedAt, message.postedAt)
    const startsNew = message.messageId === divider
    const continued = !startsNew && continuesRun(before && groupPart(before), groupPart(message))
    return { id: message.messageId, message, startsDay, startsNew, continued }
  })
}
