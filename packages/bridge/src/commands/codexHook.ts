import { readStandardInput } from '@varlo/protocol/node/standardInput'
import { codexHookInput } from '../codex/hookInput'
import { askOwnBridge, terminalIdentity, writeLine } from './inTerminal'

const ANSWER_WAIT_MS = 60_000

/** Never fails because of the bridge, so that Codex goes on. */
export async function codexHook([event]: string[]): Promise<void> {
  const identity = terminalIdentity()
  if (!event || !identity) throw new Error('A Codex hook must run inside a shared terminal')
  const request = { type: 'codex-hook', ...identity, event, payload: codexHookInput(await readStandardInput()) }
  const timeoutMs = event === 'PermissionRequest' ? 0 : ANSWER_WAIT_MS
  const answer = await askOwnBridge(request, { timeoutMs }).catch(() => {})
  await writeLine(process.stdout, JSON.stringify(answer ?? {}))
}
