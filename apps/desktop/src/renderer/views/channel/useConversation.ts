import { useSteadyValue } from '../../lib/react/useSteady'
import type { Channel } from '../../lib/room/records'

/** What is true of a channel whatever was posted or read in it. */
export type Conversation = Omit<Channel, 'readSeq' | 'lastSeq' | 'unread' | 'mentions'>

/** A channel's row is a new one at every post and read mark. This stays, and so does all that is drawn from it. */
export function useConversation(channel: Channel | undefined): Conversation | undefined {
  return useSteadyValue(channel && withoutCounts(channel))
}

function withoutCounts({ readSeq, lastSeq, unread, mentions, ...conversation }: Channel): Conversation {
  return conversation
}
