import { isatty } from 'node:tty'
import { isPrintMode } from '@varlo/protocol/claudeHooks'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { readStandardInput } from '@varlo/protocol/node/standardInput'
import { acknowledge, askOwnBridge, HOOK_INPUT_LENGTH_MAX, terminalIdentity, writeLine } from './inTerminal'

/** Claude Code wakes an idle session when a background hook ends with this, and shows it the standard error. */
const WAKE_CODE = 2

export async function inbox(words: string[]): Promise<void> {
  const identity = terminalIdentity()
  if (!words.includes('--wait') || !identity) {
    throw new Error('Usage: varlo-bridge inbox --wait, inside a shared terminal')
  }
  if (isPrintMode(process.env)) return
  const input = isatty(0) ? undefined : parseJson(await readStandardInput(HOOK_INPUT_LENGTH_MAX))
  const event = isRecord(input) && typeof input.hook_event_name === 'string' ? input.hook_event_name : undefined
  const answer = await askOwnBridge({ type: 'inbox-wait', ...identity, event }, { timeoutMs: 0 }).catch(() => {})
  if (!isRecord(answer) || typeof answer.text !== 'string' || !answer.text) return

  if (!(await writeLine(process.stderr, answer.text))) return
  await writeLine(process.stdout, 'Varlo Roda delivered messages for this run.')
  await acknowledge(identity, answer.ack)
  process.exitCode = WAKE_CODE
}
