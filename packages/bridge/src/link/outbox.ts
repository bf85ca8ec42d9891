import { randomUUID } from 'node:crypto'
import {
  BRIDGE_FEATURES,
  type BridgeMessage,
  isRecord,
  neededRoomFeature,
  type RoomFeature,
  VUD_FEATURE,
} from '@varlo/protocol'
import type { RunKeys } from '../runMessages/runKeys'
import type { SharingState } from '../sharing/sharingState'
import type { RoomLink } from './convexLink'
import { asSent } from './outgoingRules'

type WithoutVersion<Message> = Message extends unknown ? Omit<Message, 'v'> : never
export type Outgoing = WithoutVersion<BridgeMessage>

/** The one way out: messages leave in order, each after the room has answered the one before. */
export class Outbox {
  /** How many sends the room has answered. */
  answers = 0
  /** Whether the room's answer to the registration named it. No later answer changes how approvals are answered. */
  confirmsApprovals = false
  private t3Status: Outgoing | undefined
  private last: Promise<void> = Promise.resolve()
  private readonly zozuFeatures = new Set<string>()
  private readonly features = new Set<string>()

  constructor(
    private readonly link: Pick<RoomLink, 'send'>,
    private readonly sharing: SharingState,
    private readonly runKeys: RunKeys,
    private readonly onError: (error: unknown) => void,
  ) {}

  /**
   * Settles when this message and all before it are sent or dropped; the caller need not wait. One failed send fails
   * every later one, since the room must not see a history with a hole in it.
   */
  emit(outgoing: Outgoing): Promise<void> {
    if (neededRoomFeature(outgoing.type) === VUD_FEATURE && !this.features.has(VUD_FEATURE)) return this.last
    if (outgoing.type === 't3_status') this.t3Status = outgoing
    const message = withPromptId({ v: 1, ...outgoing })
    this.last = this.last.then(() => this.send(message))
    this.last.catch((error) => {
      this.sharing.stop('machine')
      if (!this.sharing.isClosing) this.onError(error)
    })
    return this.last
  }

  /** Settles when all that is queued now has been sent. */
  sent(): Promise<void> {
    return this.last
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
    const message = asSent(queued, { isSharing: this.sharing.isOn, features: this.zozuFeatures })
    if (message) this.learn(await this.link.send(this.runKeys.hideIn(message)), message)
  }

  private learn(answer: unknown, to: BridgeMessage): void {
    this.answers++
    if (!isRecord(answer) || !Array.isArray(answer.features)) return
    const fresh = answer.features.map(String).filter((feature) => !this.zozuFeatures.has(feature))
    for (const feature of fresh) this.zozuFeatures.add(feature)
    if (to.type === 'register_machine') this.confirmsApprovals = this.roomTakes('thread_approval_confirmation')
    if (fresh.includes('bridge_features')) {
      const features = BRIDGE_FEATURES.filter(
        (name) => name !== 'thread_approval_confirmation' || this.confirmsApprovals,
      )
      void this.emit({ type: 'bridge_features', features })
    }
    if (fresh.includes('t3_status') && this.t3Status && this.sharing.isOn) void this.emit(this.t3Status)
  }
}

/** An answer takes effect only for the prompt whose id it names. */
function withPromptId(message: BridgeMessage): BridgeMessage {
  if (message.type !== 'run_state_changed' || message.prompt?.kind !== 'approval') return message
  return { ...message, prompt: { ...message.prompt, promptId: message.prompt.promptId ?? randomUUID() } }
}
