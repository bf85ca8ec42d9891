/**
 * Each port of a room on this computer answers this path with a proof in that header and nothing else, so that the
 * connection is as good as new afterwards.
 */
export const PROOF_PATH = '/local/proof'
export const PROOF_HEADER = 'room-proof'

/** Names the port at which it is asked. */
export function newChallenge(port: number | string): string {
  return `${port}_${crypto.randomUUID()}`
}

/**
 * The room answers a challenge only there: else a program that took a port which the room is about to leave could keep
 * the question, and hand on the answer of the room at its new place. Earlier builds name no port.
 */
export function isAskedAt(port: number | string, challenge: string): boolean {
  const [, asked] = /^(\d+)_/.exec(challenge) ?? []
  return asked === undefined || asked === String(port)
}
