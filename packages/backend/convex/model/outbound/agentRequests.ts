'use node'

import { guardedRequest, isPublicAddress, NotPublicError, type Outgoing, readStart } from '../node/guardedRequest'
import { isLocalRoom } from './addressRules'

const TIME_LIMIT_MS = 10_000

/** Without a `status` no answer came. `problem` is for people, and tells nothing of the room's own network. */
export type AgentAnswer =
  | { status: number; location?: string; text: string }
  | { status?: undefined; problem: string; isRefusedAddress: boolean; mayHaveArrived: boolean }

/** One request to an agent's own address: a public one, or one of this computer when the room runs there. */
export async function requestAgent(
  address: string,
  { timeLimitMs = TIME_LIMIT_MS, ...outgoing }: Omit<Outgoing, 'signal'> & { timeLimitMs?: number },
): Promise<AgentAnswer> {
  const signal = AbortSignal.timeout(timeLimitMs)
  let mayHaveArrived = false
  const onConnected = () => {
    mayHaveArrived = true
  }
  try {
    const url = new URL(address)
    const mayConnect = (ip: string) =>
      isLoopback(ip) ? isLocalRoom() : url.protocol === 'https:' && isPublicAddress(ip)
    const response = await guardedRequest(url, mayConnect, { ...outgoing, signal, onConnected })
    const text = new TextDecoder().decode((await readStart(response)).bytes)
    return { status: response.statusCode ?? 0, location: response.headers.location, text }
  } catch (error) {
    if (error instanceof NotPublicError) {
      return { problem: 'Not a public address', isRefusedAddress: true, mayHaveArrived: false }
    }
    const problem = signal.aborted ? 'No answer in time' : "Couldn't connect"
    return { problem, isRefusedAddress: false, mayHaveArrived }
  }
}

function isLoopback(ip: string): boolean {
  return ip === '::1' || ip.startsWith('127.')
}
