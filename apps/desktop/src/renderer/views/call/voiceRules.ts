import type { CallState } from '../../lib/call/session/callState'
import type { Channel, LiveCall } from '../../lib/room/records'

const SHOWN_FOLDED = 5
const OWN_STATUS = { idle: '', joining: 'Joining', connected: 'Connected', reconnecting: 'Reconnecting' }

type Named = Pick<Channel, 'channelId' | 'kind' | 'name'>

export interface VoiceRoom extends Named {
  live?: Pick<LiveCall, 'callId' | 'participants'>
}

/** Those with a call first. A direct message is a room only while it has one. */
export function listedRooms(
  channels: Named[],
  liveCalls: Pick<LiveCall, 'callId' | 'channelId' | 'participants'>[],
): VoiceRoom[] {
  const rank = ({ kind, live }: VoiceRoom) => (live ? Number(kind === 'direct') : 2)
  return channels
    .map(({ channelId, kind, name }) => ({
      channelId,
      kind,
      name,
      live: liveCalls.find((call) => call.channelId === channelId),
    }))
    .filter(({ kind, live }) => kind !== 'direct' || live)
    .sort((one, other) => rank(one) - rank(other))
}

export function shownRooms(rooms: VoiceRoom[], pinnedIds: unknown[]): VoiceRoom[] {
  return rooms.filter(({ channelId, live }, index) => index < SHOWN_FOLDED || live || pinnedIds.includes(channelId))
}

export function placeName({ kind, name }: Omit<Named, 'channelId'>): string {
  return kind === 'direct' ? name : `#${name}`
}

export function roomWords(room: VoiceRoom, own: Pick<CallState, 'channelId' | 'status'>) {
  const place = placeName(room)
  if (room.channelId === own.channelId)
    return { status: OWN_STATUS[own.status], hint: 'In this call', label: `${place}, in this call` }
  const count = room.live?.participants.length
  const names = room.live?.participants.map(({ name }) => name).join(', ')
  if (own.channelId) {
    const label = `${place}, switch your call here${names ? `, with ${names}` : ''}`
    return { status: count ?? 'Switch', hint: 'Switch your call here', label }
  }
  if (names) return { status: count, hint: 'Join the call', label: `${place}, join call with ${names}` }
  return { status: 'Join', hint: 'Join voice: anyone can join you', label: `${place}, join voice` }
}
