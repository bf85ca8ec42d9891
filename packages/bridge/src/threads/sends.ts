import { type Received, THREAD_MESSAGE_LENGTH_MAX } from '@varlo/protocol'
import type { ThreadDeliveries } from './deliveries'
import { isDriver } from './input'
import { errorText, type ThreadNeeds, tell } from './needs'

const FILES_MAX = 10

type Send = Received<'send_thread_message'>
type Outcome = { status: 'sent' } | { status: 'failed'; error: string }

/** What drivers write into their threads, one message after another for each thread. */
export class ThreadSends {
  private readonly inFlight = new Map<string, Promise<void>>()

  constructor(
    private readonly needs: ThreadNeeds,
    private readonly deliveries: Pick<ThreadDeliveries, 'stopsOf'>,
  ) {}

  async send(message: Send): Promise<void> {
    const { threadRef, text, attachments = [] } = message
    const whyUnwanted = this.watchOver(message)
    const isEmpty = !text.trim() && attachments.length === 0
    const error = whyUnwanted() ?? (this.needs.control()?.send ? isEmpty && 'empty' : 't3_unavailable')
    if (error) return this.answer(message, { status: 'failed', error })

    const threadId = this.needs.tables.threadId(threadRef)
    const before = this.inFlight.get(threadId)
    let letGo = () => {}
    const heldUp = new Promise<void>((resolve) => {
      letGo = resolve
    })
    const last: Promise<void> = Promise.resolve(before)
      .then(() => this.sendInTurn(message, whyUnwanted, letGo))
      .catch(() => {})
      .then(() => void (this.inFlight.get(threadId) === last && this.inFlight.delete(threadId)))
    this.inFlight.set(threadId, last)
    // Files can take minutes to move and a turn hours to end, and a bridge that closes must not wait for them.
    if (!before && attachments.length === 0) await Promise.race([last, heldUp])
  }

  /** Held here until the running turn ends: its writer may have lost the control, or the team, by then. */
  private async sendInTurn(message: Send, whyUnwanted: () => string | undefined, letGo: () => void): Promise<void> {
    for (;;) {
      const outcome = await this.handOver(message, whyUnwanted)
      if (outcome.status !== 'busy') return this.answer(message, outcome)
      letGo()
      await this.needs.control()?.turnEnd?.(message.threadRef)
    }
  }

  /** A stop counts even when sharing has resumed since. */
  private watchOver(message: Send): () => string | undefined {
    const { sharing } = this.needs
    const [sharingStops, threadStops] = [sharing.stops, this.deliveries.stopsOf(message.threadRef)]
    return () => {
      if (!sharing.isOn || sharing.stops !== sharingStops) return 'sharing_stopped'
      if (this.deliveries.stopsOf(message.threadRef) !== threadStops) return 'run_stopped'
      return isDriver(this.needs, message) ? undefined : 'not_driver'
    }
  }

  private async handOver(message: Send, whyUnwanted: () => string | undefined): Promise<Outcome | { status: 'busy' }> {
    const { threadRef, messageId, text, attachments } = message
    const control = this.needs.control()
    if (whyUnwanted() || !control?.send) return { status: 'failed', error: whyUnwanted() ?? 't3_unavailable' }
    try {
      const content = { text: text.slice(0, THREAD_MESSAGE_LENGTH_MAX), files: attachments?.slice(0, FILES_MAX) }
      return { status: await control.send(threadRef, { messageId, ...content, wanted: () => !whyUnwanted() }) }
    } catch (error) {
      return { status: 'failed', error: whyUnwanted() ?? errorText(error) }
    }
  }

  private answer({ threadRef: ref, messageId }: Send, outcome: Outcome): Promise<void> {
    const threadRef = this.needs.tables.threadId(ref)
    return tell(this.needs, { type: 'thread_message_result', threadRef, messageId, ...outcome })
  }
}
