import { isNobodyListening, localRequest } from '@varlo/bridge/local/localClient'
import { isRecord } from '@varlo/protocol/isRecord'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import type { Env } from '../home'

const ANSWER_MS = 5000

/**
 * Whether the bridge brings the room's messages to the agent in this terminal, whose run is in the room then. It does so
 * for those that it started, and not for one that was typed into a shared shell.
 */
export async function isHeardByBridge(env: Env): Promise<boolean> {
  const { VARLO_TERMINAL_REF: terminalId, VARLO_TERMINAL_SECRET: secret, VARLO_BRIDGE_SOCKET: socketPath } = env
  if (!terminalId || !socketPath) return false
  try {
    const answer = await localRequest(socketPath, { type: 'hearing', terminalId, secret }, { timeoutMs: ANSWER_MS })
    return isRecord(answer) && answer.hears === true
  } catch (error) {
    // Codex's sandbox keeps its commands from the bridge, and only the bridge's own Codex has this variable.
    if (['EPERM', 'EACCES'].includes(systemErrorCode(error) ?? '')) return env.VARLO_CODEX_RELAY === '1'
    // Without a bridge the terminal has ended. An older one doesn't know the question.
    return !isNobodyListening(error)
  }
}
