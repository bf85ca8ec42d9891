import { bridgeHome } from '@varlo/bridge/config'
import { isNobodyListening, type LocalRequest, localRequest } from '@varlo/bridge/local/localClient'
import { socketPathFor } from '@varlo/bridge/platform'
import { messageOf } from '@varlo/protocol/messageOf'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

const ANSWER_LENGTH_MAX = 8 * 1024 * 1024

const WORDS = new Map([
  ['Local bridge request timed out', "The bridge on this computer didn't answer in time."],
  ['Local bridge answer too large', "The bridge's answer was too large."],
  ['Bridge closed the request', 'The bridge closed the request.'],
])

/** Its message is a sentence for the person. */
export class BridgeRefused extends Error {
  override name = 'BridgeRefused'
}

export const bridgeOff = isNobodyListening

/** One request to this computer's bridge, whoever started it. A failed connection keeps the system's own error. */
export async function localBridgeRequest(request: LocalRequest, timeoutMs: number): Promise<unknown> {
  try {
    return await localRequest(socketPathFor(bridgeHome()), request, { timeoutMs, maxLength: ANSWER_LENGTH_MAX })
  } catch (cause) {
    if (systemErrorCode(cause)) throw cause
    const told = cause instanceof SyntaxError ? "The bridge's answer couldn't be read." : messageOf(cause)
    throw new BridgeRefused(WORDS.get(told) ?? told, { cause })
  }
}
