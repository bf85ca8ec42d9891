import type { RunMessageHow } from '@varlo/protocol'
import { retryDelay } from '@varlo/protocol/retryDelay'
import type { BridgeTerminal } from '../terminals/terminal'
import { ANSWER_HINT } from './answerHints'
import type { Claim } from './claim'
import { type ClaimHold, holdClaim } from './claimHold'
import type { DeliveryHost, Follower, PutOutcome } from './follower'
import type { InboxNeeds } from './terminalClaims'
import { type TakenClaim, TerminalClaims } from './terminalClaims'

/** The taker names `ack` once the text is in front of the session. */
export type HandedClaim = { text: string; ack: string; images?: string[] }

const FIRST_RETRY_MS = 5000
const LONGEST_RETRY_MS = 60_000

type Waiter = (handed?: HandedClaim) => void

/**
 * Hands a terminal's messages to its session: to its follower if it has one, else to the next hook during a turn, and
 * to its waiter between turns.
 */
export class RunInbox {
  follower: Follower | undefined
  isIdle = true
  private readonly claims: TerminalClaims
  private readonly unacknowledged = new Map<string, Claim>()
  private waiter: Waiter | undefined
  private isWaking = false
  private nextWake: NodeJS.Timeout | undefined
  private failures = 0
  private isHeard = false
  private hasHooks = false

  constructor(
    private readonly needs: InboxNeeds,
    private readonly terminal: BridgeTerminal,
  ) {
    this.claims = new TerminalClaims(needs, terminal, () => void this.wake())
    terminal.whileShared.addEventListener('abort', () => this.answerWaiter())
  }

  /** Whether messages reach an agent here by themselves. One that somebody typed into a shell hears nothing. */
  get reachesAgent(): boolean {
    return this.follower !== undefined || this.hasHooks
  }

  messagesWaiting(): void {
    this.claims.notice()
    if (this.follower) this.follower.kick()
    else if (this.isIdle) void this.wake()
    else this.claims.prefetch()
  }

  messagesChanged(): void {
    if (this.claims.recall()) this.messagesWaiting()
  }

  setIdle(isIdle: boolean): void {
    this.isIdle = isIdle
    void this.wake()
  }

  async takeForHook(how: RunMessageHow, signal: AbortSignal): Promise<HandedClaim | undefined> {
    this.hasHooks = true
    this.heard()
    const taken = await this.claims.takeAtOnce(how)
    return taken && this.handOver(taken, !signal.aborted)
  }

  /** Resolves with nothing when a newer waiter takes over, its command has gone, or the terminal has. */
  inboxWait(signal: AbortSignal, { endsTurn }: { endsTurn: boolean }): Promise<HandedClaim | undefined> {
    this.hasHooks = true
    this.heard()
    this.answerWaiter()
    return new Promise((waiter: Waiter) => {
      if (signal.aborted) waiter()
      else this.waiter = waiter
      signal.addEventListener('abort', () => this.waiter === waiter && this.answerWaiter())
      this.setIdle(this.isIdle || endsTurn)
    })
  }

  acknowledge(claimId: string): void {
    void this.unacknowledged.get(claimId)?.settle('delivered')
    this.unacknowledged.delete(claimId)
  }

  deliveryHost(hint = ANSWER_HINT): DeliveryHost {
    const { claims, needs } = this
    const open = new Map<string, { claim: Claim; hold?: ClaimHold }>()
    const settle = (ack: string, outcome: PutOutcome) => {
      const { claim, hold } = open.get(ack) ?? {}
      open.delete(ack)
      hold?.stop()
      if (!claim) return
      if (outcome === 'released' || outcome === 'unsure') return claims.release(claim, outcome)
      claim.how = outcome
      void claim.settle('delivered')
    }
    claims.hint = hint
    return {
      async claim(how) {
        const taken = await claims.take(how)
        if (!taken) return undefined
        const { claim, text, images } = taken
        if (!claims.isShared) return void claims.release(claim)
        open.set(claim.id, { claim })
        return { text, images, ack: claim.id }
      },
      hold(ack) {
        const claim = open.get(ack)?.claim
        if (claim) open.set(ack, { claim, hold: holdClaim(needs, claim, () => settle(ack, claim.how)) })
      },
      settle,
      waiting: () => claims.hasMessages && claims.isShared,
      heard: () => this.heard(),
    }
  }

  private get mayWake(): boolean {
    return this.isIdle && this.waiter !== undefined
  }

  private async wake(): Promise<void> {
    if (!this.mayWake || !this.claims.hasMessages || this.isWaking) return
    this.isWaking = true
    const { notices } = this.claims
    const taken = await this.claims.take('next_turn')
    this.isWaking = false
    const handed = taken && this.handOver(taken, this.mayWake)
    if (handed) this.answerWaiter(handed)
    else if (notices !== this.claims.notices) await this.wake()
    else if (this.claims.hasMessages) this.wakeLater()
  }

  /** The room failed at the claim, and won't say a second time that these messages wait. */
  private wakeLater(): void {
    clearTimeout(this.nextWake)
    const pauseMs = retryDelay(this.failures++, FIRST_RETRY_MS, LONGEST_RETRY_MS)
    this.nextWake = setTimeout(() => void this.wake(), pauseMs).unref()
  }

  private handOver({ claim, text }: TakenClaim, isStillWanted: boolean): HandedClaim | undefined {
    if (!isStillWanted || !this.claims.isShared) return void this.claims.release(claim)
    this.failures = 0
    this.unacknowledged.set(claim.id, claim)
    claim.handedOver(() => this.unacknowledged.delete(claim.id))
    return { text, ack: claim.id }
  }

  private answerWaiter(handed?: HandedClaim): void {
    this.waiter?.(handed)
    this.waiter = undefined
  }

  /** The room learns once that this run takes messages in the middle of its work. */
  private heard(): void {
    if (this.isHeard) return
    this.isHeard = true
    const source = { kind: 'terminal', terminalId: this.terminal.id } as const
    void this.needs.outbox.emit({ type: 'run_hearing', source, hearing: 'mid_task' })
  }
}
