import { memberMentionables } from '@varlo/backend/lib/mentionables'
import type { Mentionable } from '@varlo/backend/lib/mentions'
import { useSteadyValue } from '../../lib/react/useSteady'
import type { Channel } from '../../lib/room/records'
import { useSession } from '../../lib/session'

/** The members who can be mentioned in a conversation. The list is a new one only when it reads differently. */
export function useMentionables(channel: Channel | undefined): Mentionable[] {
  const { members } = useSession()
  return useSteadyValue(memberMentionables(channel?.members ?? members, members))
}
