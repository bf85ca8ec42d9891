import { isRecord, RUN_CLAIM_HOLD_MAX_MS, RUN_CLAIM_MS } from '@varlo/protocol'
import type { Claim, ClaimNeeds } from './claim'

// The end of a lease stays unused: a message handed over then could arrive after the room has taken it back.
const CLAIM_MARGIN_MS = 15_000
const RENEW_MS = RUN_CLAIM_MS / 3

export type ClaimHold = { held(): boolean; stop(): void }

/** Renews a claim's lease until it is stopped, or the room allows no more. */
export function holdClaim({ link, outbox }: ClaimNeeds, { id, deliveryIds, claimedAt }: Claim): ClaimHold {
  const latestEnd = claimedAt + RUN_CLAIM_HOLD_MAX_MS
  let endsAt = claimedAt + RUN_CLAIM_MS
  let isLost = false
  let isStopped = false
  let timer: NodeJS.Timeout | undefined

  const renewLater = () => {
    if (!isLost && !isStopped) timer = setTimeout(renew, RENEW_MS).unref()
  }

  async function renew(): Promise<void> {
    const askedAt = Date.now()
    if (askedAt >= latestEnd) return
    const answer = await link.holdRunMessages({ claimId: id, deliveryIds }).catch(() => undefined)
    const held = isRecord(answer) ? answer.held : undefined
    if (held === true) endsAt = Math.min(askedAt + RUN_CLAIM_MS, latestEnd)
    isLost = held === false
    renewLater()
  }

  if (outbox.roomTakes('run_message_files')) renewLater()
  return {
    held: () => !isLost && Date.now() < endsAt - CLAIM_MARGIN_MS,
    stop() {
      isStopped = true
      clearTimeout(timer)
    },
  }
}
