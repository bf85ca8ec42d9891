import { formatRunMessages } from '@varlo/protocol'
import { type ThreadControl, ThreadDeliveryError } from '../adapters/threadTypes'
import type { Environment } from '../platform'
import { threadHint } from '../runMessages/answerHints'
import { askForClaim, type Claim, type ClaimNeeds } from '../runMessages/claim'
import { holdClaim } from '../runMessages/claimHold'
import type { RunKeys } from '../runMessages/runKeys'
import type { ThreadNeeds } from './needs'

const THREAD_RETRY_MS = 30_000
const THREAD_RETRY_MAX_MS = 300_000

export type DeliveryNeeds = ClaimNeeds & {
  runKeys: RunKeys
  environment: Environment
  socketPath: string
  /** The pause after a first failure. */
  threadRetryMs?: number
}

type Deliver = NonNullable<ThreadControl['deliver']>
type State = { isBusy: boolean; again: boolean; waitMs: number; retry?: NodeJS.Timeout }

/** Brings the room's messages into threads: one claim at a time for each, with longer pauses after each failure. */
export class ThreadDeliveries {
  private readonly states = new Map<string, State>()
  private readonly stops = new Map<string, number>()

  constructor(private readonly needs: ThreadNeeds & DeliveryNeeds) {}

  deliverTo(ref: string): void {
    const control = this.needs.control()
    if (!control?.deliver || !this.needs.outbox.roomTakes('thread_run_messages') || control.shares?.(ref) === false)
      return
    const threadId = this.needs.tables.threadId(ref)
    const state = this.states.get(threadId) ?? { isBusy: false, again: false, waitMs: 0 }
    this.states.set(threadId, state)
    // A notice never shortens a pause.
    if (state.isBusy || state.retry) state.again = true
    else void this.loop(threadId, state, control.deliver)
  }

  /** Its run stopped or it closed. What is on its way finds itself unwanted. */
  stop(ref: string): void {
    const threadId = this.needs.tables.threadId(ref)
    this.stops.set(threadId, this.stopsOf(threadId) + 1)
    clearTimeout(this.states.get(threadId)?.retry)
    this.states.delete(threadId)
  }

  stopsOf(ref: string): number {
    return this.stops.get(this.needs.tables.threadId(ref)) ?? 0
  }

  dropAll(): void {
    for (const { retry } of this.states.values()) clearTimeout(retry)
    this.states.clear()
  }

  private async loop(threadId: string, state: State, deliver: Deliver): Promise<void> {
    const wanted = () => this.needs.sharing.isOn && this.states.get(threadId) === state
    state.isBusy = true
    let outcome: 'failed' | 'busy' | 'more' | 'done'
    do {
      state.again = false
      outcome = await this.deliverOnce(threadId, deliver, wanted)
      // Claimed anew after the turn, so that the room judges then who may still be heard.
      if (outcome === 'busy') await this.needs.control()?.turnEnd?.(threadId)
    } while (wanted() && outcome !== 'failed' && (outcome !== 'done' || state.again))
    state.isBusy = false
    if (!wanted()) return
    if (outcome !== 'failed') return void this.states.delete(threadId)
    state.waitMs = Math.min(2 * state.waitMs || (this.needs.threadRetryMs ?? THREAD_RETRY_MS), THREAD_RETRY_MAX_MS)
    state.retry = setTimeout(() => {
      state.retry = undefined
      this.deliverTo(threadId)
    }, state.waitMs).unref()
  }

  private async deliverOnce(threadRef: string, deliver: Deliver, wanted: () => boolean) {
    const { needs } = this
    const key = needs.outbox.roomTakes('run_say') ? needs.runKeys.make(threadRef) : undefined
    const hint = key ? threadHint(needs, key) : ''
    const answer = await askForClaim(needs, { threadRef }, 'next_turn', hint).catch(() => undefined)
    const claim = answer?.claim
    const status = claim && (wanted() ? await this.handOver(threadRef, claim, hint, deliver, wanted) : 'released')
    // Where the text may have arrived, the agent has the key in its conversation.
    if (key && (!status || status === 'released' || status === 'busy')) needs.runKeys.drop(key)
    if (status) await claim.settle(status === 'busy' ? 'released' : status)
    if (status === 'busy') return 'busy'
    if (!answer || (status && status !== 'delivered')) return 'failed'
    return answer.more ? 'more' : 'done'
  }

  private async handOver(threadRef: string, claim: Claim, hint: string, deliver: Deliver, wanted: () => boolean) {
    const worded = claim.deliveries.map((delivery) =>
      delivery.files?.length ? { ...delivery, delivered: { with_message: delivery.files.length } } : delivery,
    )
    const hold = holdClaim(this.needs, claim)
    try {
      const how = await deliver(threadRef, {
        id: claim.id,
        text: formatRunMessages(worded, hint),
        files: claim.deliveries.flatMap(({ files = [] }) => files),
        wanted: () => wanted() && hold.held(),
      })
      if (how === 'busy') return 'busy'
      claim.how = how
      return 'delivered'
    } catch (error) {
      return error instanceof ThreadDeliveryError && error.maybeSent ? 'unsure' : 'released'
    } finally {
      hold.stop()
    }
  }
}
