import { randomUUID } from 'node:crypto'
import { type BridgeFeature, type BridgeMessage, isRecord, type RoomFeature, VUD_FEATURE } from '@varlo/protocol'
import type { RunKeys } from '../runMessages/runKeys'
import type { SharingState } from '../sharing/sharingState'
import type { RoomLink } from './convexLink'
import { asSent } from './outgoingRules'

/** Of `BRIDGE_FEATURES`, those whose room messages `dispatch.ts` handles. The room sends no others. */
const OFFERED_FEATURES: BridgeFeature[] = ['run_messages', 'run_message_files']

type WithoutVersion<Message> = Message extends unknown ? Omit<Message, 'v'> : never
export type Outgoing = WithoutVersion<BridgeMessage>

/** The one way out: messages leave in order, each after the room has answered the one before. */
export class Outbox {
  /** How many sends the room has answered. */
  answers = 0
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
    const isAboutVud = outgoing.type === 'vud_found' || outgoing.type === 'terminal_size'
    if (isAboutVud && !this.features.has(VUD_FEATURE)) return this.last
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

  private async send(queued: BridgeMessage): Promise<void> {
    const message = asSent(queued, { isSharing: this.sharing.isOn, features: this.zozuFeatures })
    if (message) this.learn(await this.link.send(this.runKeys.hideIn(message)))
  }

  private learn(answer: unknown): void {
    this.answers++
    if (!isRecord(answer) || !Array.isArray(answer.features)) return
    const tookFeatures = this.roomTakes('bridge_features')
    for (const feature of answer.features) this.zozuFeatures.add(String(feature))
    if (tookFeatures || !this.roomTakes('bridge_features')) return
    void this.emit({ type: 'bridge_features', features: OFFERED_FEATURES })
  }
}

/** An answer takes effect only for the prompt whose id it names. */
function withPromptId(message: BridgeMessage): BridgeMessage {
  if (message.type !== 'run_state_changed' || message.prompt?.kind !== 'approval') return message
  return { ...message, prompt: { ...message.prompt, promptId: message.prompt.promptId ?? randomUUID() } }
}
