// What the commands of hooks and agents share. An agent waits for them, so this imports next to nothing.
import { type LocalRequest, localRequest } from '../local/localClient'

export const HOOK_INPUT_LENGTH_MAX = 1024 * 1024

export type TerminalIdentity = { terminalId: string; secret?: string }

export function terminalIdentity(): TerminalIdentity | undefined {
  const { VARLO_TERMINAL_REF: terminalId, VARLO_TERMINAL_SECRET: secret } = process.env
  return terminalId ? { terminalId, secret } : undefined
}

export async function askOwnBridge(request: LocalRequest, options?: { timeoutMs: number }): Promise<unknown> {
  // Terminals are told the path. Working it out would load more than all the rest of a hook.
  const socketPath = process.env.VARLO_BRIDGE_SOCKET || (await import('./runningBridge')).bridgeSocketPath()
  return localRequest(socketPath, request, options)
}

/** False when nobody reads the stream any more. */
export function writeLine(stream: NodeJS.WriteStream, text: string): Promise<boolean> {
  return new Promise((resolve) => stream.write(`${text}\n`, (error) => resolve(!error)))
}

/** Only for messages that were written out. A lost acknowledgement leaves them unsure, so they come once more. */
export async function acknowledge(identity: TerminalIdentity, claimId: unknown): Promise<void> {
  if (typeof claimId === 'string') await askOwnBridge({ type: 'ack', ...identity, claimId }).catch(() => {})
}
