import type { T3PairingState } from '@varlo/protocol'
import { counted, DAY, formatDay } from '../words/format'

export const T3_PAIR_COMMAND = 'varlo-bridge t3-pair'

// The bridge renews eight days before the end, so an end this near means that renewing failed.
const ENDING_SOON_MS = 7 * DAY

export interface T3PairingStatus {
  state: T3PairingState
  expiresAt?: number
  reason?: string
}

export interface T3PairingText {
  chip: string
  why: string
  /** Whether to show `T3_PAIR_COMMAND`, between `before` and `after`. */
  pairAgain: boolean
  before?: string
  after?: string
  needsYou: boolean
}

/** What a machine's pairing with T3 Code means for its threads. One that works says nothing. */
export function t3PairingText(status: T3PairingStatus | undefined, now: number): T3PairingText | undefined {
  if (!status) return undefined
  if (status.state === 'needs_pairing') {
    return {
      chip: 'T3 Code needs pairing again',
      why: whyUnpaired(status),
      pairAgain: true,
      before: 'Open T3 Code there to re-pair automatically.',
      after: 'Threads show Unknown until paired.',
      needsYou: true,
    }
  }
  if (status.state === 'unreachable') {
    const why = 'Open T3 Code on the machine to reconnect.'
    return { chip: "T3 Code isn't answering", why, pairAgain: false, needsYou: false }
  }

  const leftMs = (status.expiresAt ?? Number.POSITIVE_INFINITY) - now
  if (leftMs >= ENDING_SOON_MS) return undefined
  return {
    chip: `T3 Code pairing ends in ${counted(Math.max(1, Math.ceil(leftMs / DAY)), 'day')}`,
    why: 'Auto-renewal failed.',
    pairAgain: true,
    before: 'Open T3 Code there to renew.',
    after: 'Takes effect when the bridge restarts.',
    needsYou: false,
  }
}

function whyUnpaired({ reason, expiresAt }: T3PairingStatus): string {
  if (reason !== 'expired') return 'T3 Code refused the pairing (revoked or reset).'
  return expiresAt === undefined ? 'T3 Code pairing expired.' : `T3 Code pairing expired on ${formatDay(expiresAt)}.`
}
