import type { ChannelId, JoinedCall } from '../../room/records'

export type CallStatus = 'idle' | 'joining' | 'connected' | 'reconnecting'
export type ParticipationId = JoinedCall['participationId']

/** The ids are null until the room has answered a join; the channel is known from its start. */
export interface CallState {
  status: CallStatus
  callId: JoinedCall['callId'] | null
  participationId: ParticipationId | null
  channelId: ChannelId | null
}

export const IDLE: CallState = { status: 'idle', callId: null, participationId: null, channelId: null }
