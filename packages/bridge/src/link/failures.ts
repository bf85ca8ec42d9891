import { refusalReason } from '@varlo/protocol'

const REFUSALS_MAX = 3
const OWN_FAILURES_MAX = 12

/** The room no longer knows this bridge, and will take nothing from it again. */
export function isUnlinked(error: unknown): boolean {
  const code = refusalReason(error)?.code
  return code === 'unauthenticated' || code === 'forbidden'
}

/** The room has judged, where it might else have failed. `internal` is its own word for a fault of its disk. */
export function isRefused(error: unknown): boolean {
  const code = refusalReason(error)?.code
  return code !== undefined && code !== 'internal'
}

/**
 * Whether it is the message that the room can't take, and not the moment. A failure without any code is the message's
 * own only when others went through meanwhile.
 */
export function isOwnFault(error: unknown, { failures, othersPass }: { failures: number; othersPass: boolean }) {
  if (isRefused(error)) return failures >= REFUSALS_MAX
  return refusalReason(error) === undefined && othersPass && failures >= OWN_FAILURES_MAX
}
