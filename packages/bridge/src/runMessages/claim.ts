import { fitsLoosely, type RunDelivery, type RunMessageHow, vRunDelivery } from '@varlo/protocol'
import { v } from 'convex/values'
import type { RoomLink, RunRef } from '../link/convexLink'
import type { Outbox } from '../link/outbox'
import type { SharingState } from '../sharing/sharingState'

const ACK_WAIT_MS = 30_000
const MAX_FILES = 40

const vRunClaim = v.object({ claimId: v.string(), deliveries: v.array(vRunDelivery), more: v.boolean() })

export type ClaimNeeds = {
  link: Pick<RoomLink, 'claimRunMessages' | 'holdRunMessages'>
  outbox: Outbox
  sharing: SharingState
}

/** Fails, or gives nothing, when the room has no usable answer: the messages then go on waiting there. */
export async function askForClaim(needs: ClaimNeeds, run: RunRef, how: RunMessageHow, hint: string) {
  const claimedAt = Date.now()
  const answer = await needs.link.claimRunMessages({
    ...run,
    how,
    // The room leaves this much of the text free for the hint and the blank line before it.
    reserve: hint ? hint.length + 2 : 0,
    ...(needs.outbox.roomTakes('run_message_files') && { maxFiles: MAX_FILES }),
  })
  if (!fitsLoosely(vRunClaim, answer)) return undefined
  const { claimId, deliveries, more } = answer
  return { claim: deliveries.length > 0 ? new Claim(needs, run, claimId, deliveries, claimedAt, how) : undefined, more }
}

/** Messages that the room keeps for this bridge until it hears what became of them. */
export class Claim {
  private isSettled = false
  private ackTimer: NodeJS.Timeout | undefined

  constructor(
    private readonly needs: Pick<ClaimNeeds, 'outbox' | 'sharing'>,
    private readonly run: RunRef,
    readonly id: string,
    readonly deliveries: RunDelivery[],
    readonly claimedAt: number,
    /** First the claimer's, then that of whoever takes it. */
    public how: RunMessageHow,
  ) {}

  get deliveryIds(): string[] {
    return this.deliveries.map(({ deliveryId }) => deliveryId)
  }

  get hasFiles(): boolean {
    return this.deliveries.some(({ files }) => files?.length)
  }

  /** Without an acknowledgement, nobody knows whether the session got the text. */
  handedOver(onUnsure: () => void): void {
    this.ackTimer = setTimeout(() => this.settle('unsure').then(onUnsure), ACK_WAIT_MS).unref()
  }

  /** The room hears one result, the first. Resolves when it has, and never fails. */
  async settle(status: 'delivered' | 'released' | 'unsure'): Promise<void> {
    clearTimeout(this.ackTimer)
    if (this.isSettled || this.needs.sharing.isClosing) return
    this.isSettled = true
    const result = { claimId: this.id, deliveryIds: this.deliveryIds, status }
    const how = status === 'delivered' ? this.how : undefined
    // The end of its terminal must not overtake it: the room would take the messages for lost.
    const about = 'terminalRef' in this.run ? this.run.terminalRef : undefined
    await this.needs.outbox.emit({ type: 'run_message_result', ...result, how }, { about }).catch(() => {})
  }
}
