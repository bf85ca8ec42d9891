/**
 * Each port of a room on this computer answers this path with a proof in that header and nothing else, so that the
 * connection is as good as new afterwards.
 */
export const PROOF_PATH = '/local/proof'
export const PROOF_HEADER = 'room-proof'
