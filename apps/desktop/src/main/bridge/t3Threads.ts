import { messageOf } from '@varlo/protocol/messageOf'
import { readT3ThreadList, type T3ShareRequest } from '@varlo/protocol/t3Sharing'
import type { T3ThreadsView } from '../../shared/t3ThreadsView'
import { log } from '../log/log'
import { bridgeOff, localBridgeRequest } from './localBridgeRequest'

const LIST_WAIT_MS = 5_000
const SHARE_WAIT_MS = 20_000
const OLDER_BRIDGE = ['Local bridge command failed', 'Unknown local bridge command']

/** Never fails. The list comes from this computer's bridge and goes to no room. */
export async function readT3Threads(): Promise<T3ThreadsView> {
  try {
    return parseT3ThreadsView(await localBridgeRequest({ type: 't3-threads' }, LIST_WAIT_MS))
  } catch (error) {
    return bridgeOff(error) ? { state: 'bridge_off' } : { state: 'unavailable', error: t3BridgeError(messageOf(error)) }
  }
}

export async function shareT3Threads(request: T3ShareRequest): Promise<T3ThreadsView> {
  try {
    const view = parseT3ThreadsView(await localBridgeRequest({ type: 't3-share', ...request }, SHARE_WAIT_MS))
    log.info('t3-sharing', 'threads shared from this computer saved', { shared: request.threads.length })
    return view
  } catch (cause) {
    if (bridgeOff(cause)) throw new Error("The bridge isn't running on this computer. Nothing changed.")
    const error = t3BridgeError(messageOf(cause))
    log.warn('t3-sharing', 'saving threads shared from this computer failed', { error })
    throw new Error(error, { cause })
  }
}

function parseT3ThreadsView(answer: unknown): T3ThreadsView {
  return readT3ThreadList(answer) ?? { state: 'unavailable', error: 'The bridge answered without a list.' }
}

function t3BridgeError(message: string): string {
  if (!OLDER_BRIDGE.includes(message)) return message.slice(0, 500)
  return "This bridge version can't list T3 Code threads. Restart Varlo Roda or update varlo-bridge."
}
