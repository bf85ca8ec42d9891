import { api } from '@varlo/backend/api'
import { useRef } from 'react'
import type { ChannelId, Conversation, Reading } from '../room/records'
import { useSoftZozuQueries } from '../session'
import { channelGroups } from './channelGroups'

const NONE: Reading[] = []

/** How far the person has read in a conversation; nothing while it loads, and of one that they can't read. */
export function useReading(channelId: ChannelId): Reading | undefined {
  return useSoftZozuQueries(api.channels.unread, [{ channelIds: [channelId] }])[0]?.[0]
}

/** The same of all of them, once it is known of each. A post changes only its own group's; direct messages come together. */
export function useReadings(conversations: Conversation[]): ReadonlyMap<ChannelId, Reading> | undefined {
  const channelIds = conversations.filter(({ kind }) => kind !== 'direct').map(({ channelId }) => channelId)
  const groups = channelGroups(channelIds).map((ids) => ({ channelIds: ids }))
  const answers = useSoftZozuQueries(api.channels.unread, [{}, ...groups], NONE)
  const known = useRef<{ answers?: unknown; readings?: ReadonlyMap<ChannelId, Reading> }>({})
  const { readings } = known.current
  const isWaiting = answers.includes(undefined)
  if (known.current.answers !== answers && (readings || !isWaiting)) {
    // A group that gets one more is asked for anew, and its rows must not leave the sidebar until then.
    const before = (isWaiting && readings) || []
    known.current = { answers, readings: new Map([...before, ...readingsIn(answers)]) }
  }
  return known.current.readings
}

function readingsIn(answers: (Reading[] | undefined)[]): ReadonlyMap<ChannelId, Reading> {
  return new Map(answers.flatMap((answer) => answer ?? []).map((reading) => [reading.channelId, reading]))
}
