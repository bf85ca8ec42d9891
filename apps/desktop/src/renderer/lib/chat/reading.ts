import { api } from '@varlo/backend/api'
import { useMemo } from 'react'
import type { ChannelId, Conversation, Reading } from '../room/records'
import { useSoftZozuQueries } from '../session'

/** How far the person has read in a conversation; nothing while it loads, and of one that they can't read. */
export function useReading(channelId: ChannelId): Reading | undefined {
  return useSoftZozuQueries(api.channels.unread, [{ channelId }])[0]?.[0]
}

/** The same of all of them. A post changes only its own channel's; direct messages come together. */
export function useReadings(conversations: Conversation[]): ReadonlyMap<ChannelId, Reading> {
  const channels = conversations.filter(({ kind }) => kind !== 'direct').map(({ channelId }) => ({ channelId }))
  const answers = useSoftZozuQueries(api.channels.unread, [{}, ...channels], [])
  return useMemo(() => {
    const readings = answers.flatMap((answer) => answer ?? [])
    return new Map(readings.map((reading) => [reading.channelId, reading]))
  }, [answers])
}
