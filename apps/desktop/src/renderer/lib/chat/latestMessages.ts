import { api } from '@varlo/backend/api'
import type { FunctionReference } from 'convex/server'
import type { ChannelId, Message, TeamId } from '../room/records'

/** `messages.list` answers in three forms. This is the one that it gives for a `limit` alone: the latest, oldest first. */
export const latestMessages = api.messages.list as unknown as FunctionReference<
  'query',
  'public',
  { teamId: TeamId; channelId: ChannelId; limit: number },
  Message[]
>
