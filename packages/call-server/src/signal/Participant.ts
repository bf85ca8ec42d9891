import {
  DisconnectReason,
  LeaveRequest_Action,
  ParticipantInfo,
  ParticipantInfo_State,
  SignalRequest,
} from '@livekit/protocol'
import type { WebSocket } from 'ws'
import type { MediaPort } from '../media/MediaPort'
import type { PublishedTrack } from '../media/PublishedTrack'
import { newSid, PING, type ServerMessage, sendOn } from './messages'
import { PeerConnection } from './PeerConnection'

const RESUME_WAIT_MS = 15_000
// Even a client that shows nothing sends a check every 2.5 seconds.
const MAX_SILENCE_MS = 3_000

/** What a participant needs of their call. */
interface Surroundings {
  othersTracks(): PublishedTrack[]
  changed(): void
  ended(): void
}

/** One client in a call. It outlives its WebSocket for a while, so that it can resume on another. */
export class Participant {
  readonly sid = newSid('PA')
  private readonly peer: PeerConnection
  private readonly joinedAt = BigInt(Math.floor(Date.now() / 1000))
  /** By identity. A client that resumes is told again: it may have missed their going. */
  private readonly departed = new Map<string, ParticipantInfo>()
  private line?: WebSocket
  private giveUp?: NodeJS.Timeout
  private version = 0
  private endReason?: DisconnectReason

  constructor(
    readonly identity: string,
    media: MediaPort,
    private readonly call: Surroundings,
  ) {
    this.peer = new PeerConnection(media, { ...call, sid: this.sid, send: (message) => this.send(message) })
  }

  get tracks(): PublishedTrack[] {
    return this.peer.tracks
  }

  /** Its network is gone, or its program hangs. */
  isLost(now: number): boolean {
    return now - (this.peer.heardAt ?? now) > MAX_SILENCE_MS
  }

  info(): ParticipantInfo {
    const { sid, identity, joinedAt, endReason: disconnectReason } = this
    return new ParticipantInfo({
      ...{ sid, identity, joinedAt, disconnectReason },
      // The client passes over news that isn't newer than what it has.
      version: ++this.version,
      state: disconnectReason === undefined ? ParticipantInfo_State.ACTIVE : ParticipantInfo_State.DISCONNECTED,
      tracks: this.tracks.map((track) => track.info),
      permission: { canPublish: true, canSubscribe: true },
    })
  }

  listenOn(line: WebSocket): void {
    clearTimeout(this.giveUp)
    this.line?.terminate()
    this.line = line
    // Of a network that has gone nothing tells but the silence.
    const silence = setTimeout(() => line.terminate(), PING.pingTimeout * 1000)
    line.on('message', (data: Buffer) => {
      silence.refresh()
      if (this.line === line) this.surviving(() => this.handle(SignalRequest.fromBinary(data).message))
    })
    line.on('close', () => {
      clearTimeout(silence)
      if (this.line !== line) return
      this.line = undefined
      this.giveUp = setTimeout(() => this.end(DisconnectReason.SIGNAL_CLOSE), RESUME_WAIT_MS)
    })
  }

  send(message: ServerMessage): void {
    if (this.line) sendOn(this.line, message)
  }

  receive(message: SignalRequest['message']): void {
    this.surviving(() => this.handle(message))
  }

  hearOf(other: ParticipantInfo): void {
    if (other.identity === this.identity && other.sid !== this.sid) return
    if (other.state === ParticipantInfo_State.DISCONNECTED) this.departed.set(other.identity, other)
    else this.departed.delete(other.identity)
    this.send({ case: 'update', value: { participants: [other] } })
    this.peer.askForOfferIfBehind()
  }

  catchUp(everyone: ParticipantInfo[]): void {
    this.send({ case: 'update', value: { participants: [...this.departed.values(), ...everyone] } })
    this.peer.resume()
  }

  end(reason: DisconnectReason): void {
    if (this.endReason !== undefined) return
    this.endReason = reason
    clearTimeout(this.giveUp)
    this.send({ case: 'leave', value: { action: LeaveRequest_Action.DISCONNECT, reason } })
    this.line?.close()
    this.line = undefined
    this.peer.close()
    this.call.ended()
  }

  /** What one client gets wrong must not end the calls of all. */
  private surviving(work: () => void): void {
    try {
      work()
    } catch (error) {
      console.error(`A participant's message could not be used: ${error}`)
      this.end(DisconnectReason.STATE_MISMATCH)
    }
  }

  private handle({ case: kind, value }: SignalRequest['message']): void {
    if (kind === 'offer') this.peer.answer(value)
    else if (kind === 'addTrack') this.peer.expectTrack(value)
    else if (kind === 'mute') this.peer.setMuted(value.sid, value.muted)
    else if (kind === 'trackSetting') this.peer.adjustDeliveries(value)
    else if (kind === 'leave') this.end(DisconnectReason.CLIENT_INITIATED)
    else if (kind === 'pingReq') {
      this.send({ case: 'pongResp', value: { lastPingTimestamp: value.timestamp, timestamp: BigInt(Date.now()) } })
    }
  }
}
