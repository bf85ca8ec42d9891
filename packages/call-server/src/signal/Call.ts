import {
  ConnectionQuality,
  DisconnectReason,
  type JoinRequest,
  LeaveRequest_Action,
  type ParticipantInfo,
} from '@livekit/protocol'
import type { WebSocket } from 'ws'
import type { MediaPort } from '../media/MediaPort'
import { newSid, SERVER_INFO, type ServerMessage, sendOn } from './messages'
import { Participant } from './Participant'

const SPEAKERS_EVERY_MS = 400
const PING = { pingInterval: 5, pingTimeout: 15 }

/** One call, for as long as anyone is in it. */
export class Call {
  /** By identity. */
  readonly participants = new Map<string, Participant>()
  private readonly sid = newSid('RM')
  private readonly speakers = new Set<Participant>()
  private readonly listening = setInterval(() => this.tellSpeakers(), SPEAKERS_EVERY_MS)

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
    const updates = [...this.participants.values()].map(({ sid }) => ({
      participantSid: sid,
      quality: ConnectionQuality.EXCELLENT,
    }))
    this.tellAll({ case: 'connectionQuality', value: { updates } })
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

  private tellAll(message: ServerMessage): void {
    for (const participant of this.participants.values()) participant.send(message)
  }

  private othersOf(participant: Participant): Participant[] {
    return [...this.participants.values()].filter((other) => other !== participant)
  }
}
