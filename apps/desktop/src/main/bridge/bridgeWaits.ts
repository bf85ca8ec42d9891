import { isRecord } from '@varlo/protocol/isRecord'
import { localBridgeRequest } from './localBridgeRequest'
import { currentPairing } from './pairingState'

const ANSWER_WAIT_MS = 3000

/** Never fails. An older bridge never waits, and doesn't know the question. */
export async function bridgeWaitsFor(): Promise<{ machineId: string; hostname: string } | null> {
  const link = await localBridgeRequest({ type: 'link' }, ANSWER_WAIT_MS).catch(() => null)
  const pairing = currentPairing()
  if (!isRecord(link) || typeof link.heldBy !== 'string') return null
  return pairing.status === 'paired' && pairing.machineId
    ? { machineId: pairing.machineId, hostname: link.heldBy }
    : null
}
