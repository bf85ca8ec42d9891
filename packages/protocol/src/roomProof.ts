/**
 * Each port of a room on this computer answers this path with a proof in that header and nothing else, so that the
 * connection is as good as new afterwards.
 */
export const PROOF_PATH = '/local/proof'
export const PROOF_HEADER = 'room-proof'
/** Whoever asked gives up then, also a page: a question that stays open could be answered by another program. */
export const PROOF_WAIT_MS = 10_000

// Browsers may run a little ahead of the system's clock.
const CLOCKS_DIFFER_MS = 1000

/** Names the port at which it is asked, and when, by the clock of the room's computer. */
export function newChallenge(port: number | string, now = Date.now()): string {
  return `${port}_${crypto.randomUUID()}_${now}`
}

/**
 * The room answers only what it was asked itself: at this port, and since its watcher took it. Else a program that had
 * the port before, or has one that the room has left, could keep a question and hand on the room's own answer. What
 * counts is how long ago that was, so a clock that was set back keeps nobody out. Earlier builds name no time, or no
 * port either.
 */
export function wasAskedHere(challenge: string, port: number | string, heldForMs: number, now = Date.now()): boolean {
  const [, askedPort, askedAt] = /^(\d+)_[^_]*(?:_(\d+))?/.exec(challenge) ?? []
  if (askedPort !== undefined && askedPort !== String(port)) return false
  if (askedAt === undefined) return true
  const age = now - Number(askedAt)
  return age <= heldForMs && age >= -CLOCKS_DIFFER_MS
}
