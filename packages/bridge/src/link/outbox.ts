import { randomUUID } from 'node:crypto'
import {
  BRIDGE_FEATURES,
  type BridgeMessage,
  isRecord,
  neededRoomFeature,
  type RoomFeature,
  VUD_FEATURE,
} from '@varlo/protocol'
import { retryDelay } from '@varlo/protocol/retryDelay'
import type { RunKeys } from '../runMessages/runKeys'
import type { SharingState } from '../sharing/sharingState'
import type { RoomLink } from './convexLink'
import { isOwnFault, isUnlinked } from './failures'
import { isHardToUndo } from './hardToUndo'
import { Lines } from './lines'
import { asSent } from './outgoingRules'

const FIRST_PAUSE_MS = 250
const LONGEST_PAUSE_MS = 10_000
// After about a minute.
const STALLED_AFTER_FAILURES = 12

type WithoutVersion<Message> = Message extends unknown ? Omit<Message, 'v'> : never
export type Outgoing = WithoutVersion<BridgeMessage>

type How = {
  /** Whose line it stands in, for a message that doesn't say so itself. */
  about?: string
  /** Output that nobody waits for lets everything else pass. */
  isPressing?: boolean
}

type OutboxNeeds = {
  link: Pick<RoomLink, 'send'>
  sharing: SharingState
  runKeys: RunKeys
  /** The room has dropped this bridge, and nothing more is sent. */
  onUnlinked(error: unknown): void
  /** A message is lost, since the room can't take it. */
  onRefused(message: BridgeMessage, error: unknown): void
  /** The room answers, but keeps failing at this message, and maybe at more. */
  onStalled(message: BridgeMessage, error: unknown): void
}

/**
 * The one way out. What is about one terminal leaves in order, each after the room has answered the one before, and
 * beside that on other terminals. A send that fails is tried again for as long as it takes.
 */
export class Outbox {
  /** How many sends the room has answered. */
  answers = 0
  /** Whether the room's answer to the registration named it. No later answer changes how approvals are answered. */
  confirmsApprovals = false
  private t3Status: Outgoing | undefined
  private readonly lines = new Lines()
  private readonly stalled = new Set<BridgeMessage>()
  private readonly life = new AbortController()
  private open = () => {}
  /** The room's features are known from here on. Nothing else leaves before. */
  private readonly registered = new Promise<void>((resolve) => {
    this.open = resolve
  })
  private readonly zozuFeatures = new Set<string>()
  private readonly features = new Set<string>()

  constructor(private readonly needs: OutboxNeeds) {}

  /** Settles when this message is sent or dropped. It fails only once the room has dropped the bridge. */
  emit(outgoing: Outgoing, { about = subjectOf(outgoing), isPressing = true }: How = {}): Promise<void> {
    const isAboutVud = neededRoomFeature(outgoing.type) === VUD_FEATURE
    if (isAboutVud && !this.features.has(VUD_FEATURE)) return Promise.resolve()
    if (outgoing.type === 't3_status') this.t3Status = outgoing
    const message = asApproval({ v: 1, ...outgoing })
    const sent = this.lines.run(about, isPressing, () => this.send(message).finally(() => this.stalled.delete(message)))
    sent.catch(() => {})
    return sent
  }

  /** Settles when all that is queued now, about one terminal or at all, has been sent or dropped. */
  sent(about?: string): Promise<void> {
    return about === undefined ? this.lines.settled() : this.lines.run(about, true, async () => {})
  }

  /** Gives up what could not be sent. */
  close(why: unknown = new Error('The bridge has closed.')): void {
    this.life.abort(why)
    this.open()
  }

  roomTakes(feature: RoomFeature): boolean {
    return this.zozuFeatures.has(feature)
  }

  /** The room names some features in a message of its own, `zozu_features`. */
  learnAnnounced(features: string[]): void {
    for (const feature of features) this.features.add(feature)
  }

  wasAnnounced(feature: string): boolean {
    return this.features.has(feature)
  }

  private async send(queued: BridgeMessage): Promise<void> {
    const { link, sharing, runKeys, onRefused } = this.needs
    const { signal } = this.life
    if (queued.type !== 'register_machine') await this.registered
    const answersBefore = this.answers
    for (let failures = 1; ; failures++) {
      signal.throwIfAborted()
      const message = asSent(queued, { isSharing: sharing.isOn, features: this.zozuFeatures })
      if (!message) return
      try {
        return this.learn(await link.send(runKeys.hideIn(message)), message)
      } catch (error) {
        const isRefused = isOwnFault(error, { failures, othersPass: this.answers > answersBefore })
        // A room that refuses the registration itself speaks another version.
        if (isUnlinked(error) || (isRefused && message.type === 'register_machine')) throw this.end(error)
        if (isRefused) return onRefused(message, error)
        if (failures === STALLED_AFTER_FAILURES) this.noteStalled(queued, error)
      }
      const pauseMs = retryDelay(failures - 1, FIRST_PAUSE_MS, LONGEST_PAUSE_MS)
      await new Promise((resolve) => setTimeout(resolve, pauseMs).unref())
    }
  }

  private noteStalled(message: BridgeMessage, error: unknown): void {
    if (this.stalled.size === 0) this.needs.onStalled(message, error)
    this.stalled.add(message)
  }

  private end(error: unknown): unknown {
    const { sharing, onUnlinked } = this.needs
    sharing.stop('machine')
    if (!sharing.isClosing && !this.life.signal.aborted) onUnlinked(error)
    this.close(error)
    return error
  }

  private learn(answer: unknown, to: BridgeMessage): void {
    this.answers++
    const features = isRecord(answer) && Array.isArray(answer.features) ? answer.features.map(String) : []
    const fresh = features.filter((feature) => !this.zozuFeatures.has(feature))
    for (const feature of fresh) this.zozuFeatures.add(feature)
    if (to.type === 'register_machine') {
      this.confirmsApprovals = this.roomTakes('thread_approval_confirmation')
      this.open()
    }
    if (fresh.includes('bridge_features')) {
      const features = BRIDGE_FEATURES.filter(
        (name) => name !== 'thread_approval_confirmation' || this.confirmsApprovals,
      )
      void this.emit({ type: 'bridge_features', features })
    }
    if (fresh.includes('t3_status') && this.t3Status && this.needs.sharing.isOn) void this.emit(this.t3Status)
  }
}

/** Threads share a line, since each goes by several names. */
function subjectOf(message: Outgoing): string {
  if (message.type === 'register_machine') return 'registration'
  if ('terminalId' in message && message.terminalId) return message.terminalId
  if ('localRef' in message) return message.localRef
  if ('source' in message) return message.source.kind === 'terminal' ? message.source.terminalId : 'threads'
  if ('threadRef' in message || 'runId' in message || 'claimId' in message) return 'threads'
  return 'spaceId' in message ? message.spaceId : 'machine'
}

/** An answer takes effect only for the prompt whose id it names. What is hard to undo gets none on a banner. */
function asApproval(message: BridgeMessage): BridgeMessage {
  if (message.type !== 'run_state_changed' || message.prompt?.kind !== 'approval') return message
  const { promptId = randomUUID(), text, action = text } = message.prompt
  const hardToUndo = message.prompt.hardToUndo || isHardToUndo(action) || undefined
  return { ...message, prompt: { ...message.prompt, promptId, hardToUndo } }
}
