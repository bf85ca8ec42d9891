import {
  ConnectionQuality,
  DisconnectReason,
  type JoinRequest,
  LeaveRequest_Action,
  type ParticipantInfo,
} from '@livekit/protocol'
import type { WebSocket } from 'ws'
import type { MediaPort } from '../media/MediaPort'
import { newSid, PING, SERVER_INFO, type ServerMessage, sendOn } from './messages'
import { Participant } from './Participant'

const LISTEN_EVERY_MS = 400
// After a pause of its own the server has yet to read what came meanwhile.
const LONG_PAUSE_MS = 1_000

/** One call, for as long as anyone is in it. */
export class Call {
  /** By identity. */
  readonly participants = new Map<string, Participant>()
  private readonly sid = newSid('RM')
  private readonly speakers = new Set<Participant>()
  private readonly lost = new Set<Participant>()
  private listenedAt = Date.now()
  private readonly listening = setInterval(() => {
    this.tellSpeakers()
    this.tellLost()
  }, LISTEN_EVERY_MS)

  constructor(
    private readonly name: string,
    private readonly media: MediaPort,
    private readonly onEmpty: () => void,
  ) {}

  admit(identity: string, request: JoinRequest, line: WebSocket): void {
    const known = this.participants.get(identity)
    if (!request.reconnect) this.join(identity, request, line)
    else if (known?.sid === request.participantSid) this.resume(known, line)
    else this.askToStartOver(line)
  }

  end(): void {
    for (const participant of this.participants.values()) participant.end(DisconnectReason.SERVER_SHUTDOWN)
  }

  private join(identity: string, { publisherOffer }: JoinRequest, line: WebSocket): void {
    const before = this.participants.get(identity)
    const participant: Participant = new Participant(identity, this.media, {
      othersTracks: () => this.othersOf(participant).flatMap((other) => other.tracks),
      changed: () => this.announce(participant),
      ended: () => this.forget(participant),
    })
    // In this order the call is never empty in between.
    this.participants.set(identity, participant)
    before?.end(DisconnectReason.DUPLICATE_IDENTITY)
    participant.listenOn(line)
    const otherParticipants = this.othersOf(participant).map((other) => other.info())
    const room = { sid: this.sid, name: this.name }
    const welcome = { room, participant: participant.info(), otherParticipants, serverInfo: SERVER_INFO, ...PING }
    participant.send({ case: 'join', value: { ...welcome, fastPublish: true } })
    if (publisherOffer) participant.receive({ case: 'offer', value: publisherOffer })
    if (this.participants.get(identity) !== participant) return
    this.announce(participant)
    this.tellQuality([...this.participants.values()])
  }

  private resume(participant: Participant, line: WebSocket): void {
    participant.listenOn(line)
    participant.send({ case: 'reconnect', value: { serverInfo: SERVER_INFO } })
    participant.catchUp([...this.participants.values()].map((each) => each.info()))
  }

  /** They were known to a server before this one. */
  private askToStartOver(line: WebSocket): void {
    const leave = { action: LeaveRequest_Action.RECONNECT, reason: DisconnectReason.STATE_MISMATCH }
    sendOn(line, { case: 'leave', value: leave })
    line.close()
    this.closeIfEmpty()
  }

  private forget(participant: Participant): void {
    if (this.participants.get(participant.identity) === participant) this.participants.delete(participant.identity)
    this.speakers.delete(participant)
    this.lost.delete(participant)
    this.announce(participant)
    this.closeIfEmpty()
  }

  private closeIfEmpty(): void {
    if (this.participants.size > 0) return
    clearInterval(this.listening)
    this.onEmpty()
  }

  private announce(participant: Participant): void {
    const info: ParticipantInfo = participant.info()
    for (const each of this.participants.values()) each.hearOf(info)
  }

  private tellSpeakers(): void {
    const speakers = []
    for (const participant of this.participants.values()) {
      const active = participant.tracks.map((track) => track.takeSpeech()).includes(true)
      if (active === this.speakers.has(participant)) continue
      if (active) this.speakers.add(participant)
      else this.speakers.delete(participant)
      speakers.push({ sid: participant.sid, active, level: active ? 1 : 0 })
    }
    if (speakers.length > 0) this.tellAll({ case: 'speakersChanged', value: { speakers } })
  }

  private tellLost(): void {
    const now = Date.now()
    const hasPaused = now - this.listenedAt > LONG_PAUSE_MS
    this.listenedAt = now
    if (hasPaused) return
    const changed = [...this.participants.values()].filter((each) => each.isLost(now) !== this.lost.has(each))
    for (const participant of changed) {
      if (!this.lost.delete(participant)) this.lost.add(participant)
    }
    if (changed.length > 0) this.tellQuality(changed)
  }

  private tellQuality(participants: Participant[]): void {
    const updates = participants.map((each) => ({
      participantSid: each.sid,
      quality: this.lost.has(each) ? ConnectionQuality.LOST : ConnectionQuality.EXCELLENT,
    }))
    this.tellAll({ case: 'connectionQuality', value: { updates } })
  }

  private tellAll(message: ServerMessage): void {
    for (const participant of this.participants.values()) participant.send(message)
  }

  private othersOf(participant: Participant): Participant[] {
    return [...this.participants.values()].filter((other) => other !== participant)
  }
}
