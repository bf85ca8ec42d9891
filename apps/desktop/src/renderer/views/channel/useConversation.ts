import { useSteadyValue } from '../../lib/react/useSteady'
import type { Channel, Conversation } from '../../lib/room/records'

/** A channel's row is a new one at every post and read mark. This stays, and so does all that is drawn from it. */
export function useConversation(channel: Channel | undefined): Conversation | undefined {
  return useSteadyValue(channel && withoutReading(channel))
}

function withoutReading(channel: Channel): Conversation {
  const { readSeq, lastSeq, lastAt, unread, mentions, notify, closed, ...conversation } = channel
  return conversation
}
