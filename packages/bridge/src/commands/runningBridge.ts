import { isRecord } from '@varlo/protocol/isRecord'
import { bridgeHome } from '../config/home'
import { isNobodyListening, type LocalRequest, localRequest } from '../local/localClient'
import { socketPathFor } from '../platform/paths'

export function bridgeSocketPath(): string {
  return process.env.VARLO_BRIDGE_SOCKET || socketPathFor(bridgeHome())
}

export function waitingSentence(hostname: string): string {
  return `This link is in use on ${hostname}. This bridge takes no orders until the one there is offline. For both to work, link this computer anew.`
}

/** Nothing unless the bridge here waits for a copy of its home to be offline. */
export async function whyItWaits(): Promise<string | undefined> {
  const link = await localRequest(bridgeSocketPath(), { type: 'link' }, { timeoutMs: 3000 }).catch(() => {})
  return isRecord(link) && typeof link.heldBy === 'string' ? waitingSentence(link.heldBy) : undefined
}

export async function askBridge(
  request: LocalRequest,
  socketPath = bridgeSocketPath(),
  timeoutMs?: number,
): Promise<unknown> {
  try {
    return await localRequest(socketPath, request, { timeoutMs })
  } catch (error) {
    if (!isNobodyListening(error)) throw error
    throw new Error('No bridge is running here. Start it with varlo-bridge run, or open the Varlo Roda app.')
  }
}

/** False when no bridge runs, so that the command can do the work itself. */
export async function askBridgeIfRunning(request: LocalRequest): Promise<boolean> {
  try {
    await localRequest(bridgeSocketPath(), request)
    return true
  } catch (error) {
    if (isNobodyListening(error)) return false
    throw error
  }
}
