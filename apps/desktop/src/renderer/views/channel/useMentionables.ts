import { api } from '@varlo/backend/api'
import { memberMentionables, runMentionables } from '@varlo/backend/lib/mentionables'
import type { Mentionable } from '@varlo/backend/lib/mentions'
import { useSteadyValue } from '../../lib/drawing/useSteady'
import type { Channel } from '../../lib/room/records'
import { useSession, useZozuQuery } from '../../lib/session'

/** Who can be mentioned in a conversation. The list is a new one only when it reads differently. */
export function useMentionables(channel: Channel | undefined): Mentionable[] {
  const { members } = useSession()
  const liveRuns = useZozuQuery(api.runs.live, {}) ?? []
  const place = channel?.members && { members: channel.members, runs: channel.runs }
  return useSteadyValue([
    ...memberMentionables(place?.members ?? members, members),
    ...runMentionables(liveRuns, place),
  ])
}
