import { setTimeout as sleep } from 'node:timers/promises'
import { type Drainer, type DrainResult, drainer, type RunMessageHow } from '@varlo/protocol'
import type { HandedClaim } from './runInbox'

/** Puts a terminal's messages into its session by itself, where a hook would have to come and fetch them. */
export type Follower = { kick(): void }

/** `released`: the session certainly took nothing. `unsure`: it may have. */
export type PutOutcome = RunMessageHow | 'released' | 'unsure'

/** A follower's way to its run's messages. */
export type DeliveryHost = {
  /** Waits for the claim's files. */
  claim(how: RunMessageHow): Promise<HandedClaim | undefined>
  /** For a session that has taken a claim, and may still drop it. What it has held for too long counts as delivered. */
  hold(ack: string): void
  /** Messages that were not delivered wait again. */
  settle(ack: string, outcome: PutOutcome): void
  waiting(): boolean
  heard(): void
}

export function deliveryLoop(step: () => Promise<DrainResult>): Drainer {
  return drainer(step, pause)
}

/** Never keeps the bridge's process alive. */
export function pause(ms: number): Promise<void> {
  return sleep(ms, undefined, { ref: false })
}

/** Settles a claim, and says how the loop goes on. */
export function settleStep(host: DeliveryHost, { ack }: HandedClaim, outcome: PutOutcome): DrainResult {
  host.settle(ack, outcome)
  if (outcome === 'released' || outcome === 'unsure') return 'retry'
  return host.waiting() ? 'more' : 'done'
}
