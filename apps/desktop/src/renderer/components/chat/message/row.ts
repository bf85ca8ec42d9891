import type { Id } from '@varlo/backend/dataModel'
import type { Mentionable, NameOf } from '../../../lib/chat'
import type { Reader } from '../../../lib/chat/authorship'
import type { Message } from '../../../lib/room/records'

/** What a view tells a message about its place in the list. */
export interface RowLook {
  /** A link, a search result or a pin led here. */
  highlight?: boolean
  /** In the Replies panel or among the pins, where no thread opens from a message. */
  inReplies?: boolean
  inPins?: boolean
  /** It goes on under the head of the message before it. */
  continued?: boolean
  /** A line above already names the day. */
  dayShown?: boolean
  threadOpen?: boolean
  newReplies?: { count: number; more?: boolean }
  /** It is the newest message of its agent's run. */
  runLatest?: boolean
}

/** A control shows only where its handler is given. */
export interface RowHandlers {
  onReply?: (message: Message) => void
  onJump?: (messageId: Id<'messages'>) => void
  onMarkUnread?: (message: Message) => void
  onOpenThread?: (messageId: Id<'messages'>) => void
}

export interface RowProps extends RowLook, RowHandlers {
  message: Message
  reader: Reader
  /** The names of those whom it mentions, by id. */
  names: Record<string, string>
  runTask?: string
  hasRepliesPastRead: boolean
  /** Given while it is being edited. */
  editedAmong?: { members: readonly Mentionable[]; everyone?: boolean }
  onEditingChange?: (isEditing: boolean) => void
  onEdited?: () => void
}

/** An id is any word that someone typed, "constructor" too. */
export function lookUpIn(names: Record<string, string>): NameOf {
  return (id) => (Object.hasOwn(names, id) ? names[id] : undefined)
}
