import { isRecord, RUN_CLAIM_HOLD_MAX_MS, RUN_CLAIM_MS } from '@varlo/protocol'
import type { Claim, ClaimNeeds } from './claim'

// The end of a lease stays unused: a message handed over then could arrive after the room has taken it back.
const CLAIM_MARGIN_MS = 15_000
const RENEW_MS = RUN_CLAIM_MS / 3

export type ClaimHold = { held(): boolean; stop(): void }

/** Renews a claim's lease until it is stopped. `onOver` hears when the room allows no more. */
export function holdClaim(
  { link, outbox }: ClaimNeeds,
  { id, deliveryIds, claimedAt }: Claim,
  onOver = () => {},
): ClaimHold {
  const latestEnd = claimedAt + RUN_CLAIM_HOLD_MAX_MS
  let endsAt = claimedAt + RUN_CLAIM_MS
  let isLost = false
  let isStopped = false
  let timer: NodeJS.Timeout | undefined

  const leftMs = () => (isLost ? 0 : endsAt - CLAIM_MARGIN_MS - Date.now())
  const renewLater = () => {
    if (isStopped) return
    if (leftMs() > 0) timer = setTimeout(renew, Math.min(RENEW_MS, leftMs())).unref()
    else onOver()
  }

  async function renew(): Promise<void> {
    const askedAt = Date.now()
    const asked = outbox.roomTakes('run_message_files') && link.holdRunMessages({ claimId: id, deliveryIds })
    const answer = await Promise.resolve(asked).catch(() => undefined)
    const held = isRecord(answer) ? answer.held : undefined
    if (held === true) endsAt = Math.min(askedAt + RUN_CLAIM_MS, latestEnd)
    isLost = held === false
    renewLater()
  }

  renewLater()
  return {
    held: () => leftMs() > 0,
    stop() {
      isStopped = true
      clearTimeout(timer)
    },
  }
}
