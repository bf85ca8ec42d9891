import { isRecord } from '@varlo/protocol/isRecord'
import { readStandardInput } from '@varlo/protocol/node/standardInput'
import { ACK_FIELD, unansweredHook } from '../claudeHooks/answers'
import { acknowledge, askOwnBridge, HOOK_INPUT_LENGTH_MAX, terminalIdentity, writeLine } from './inTerminal'

/** Never fails because of the bridge, so that the agent goes on. */
export async function hook([event]: string[]): Promise<void> {
  const identity = terminalIdentity()
  if (!event || !identity) throw new Error('A hook must run inside a shared terminal')
  const input = await readStandardInput(HOOK_INPUT_LENGTH_MAX)
  if (input.length > HOOK_INPUT_LENGTH_MAX) throw new Error('Hook input is too large')

  const ask = async () => askOwnBridge({ type: 'hook', ...identity, event, payload: JSON.parse(input || '{}') })
  const answer = await ask().catch(() => unansweredHook(event, 'The bridge is unavailable.'))
  const { [ACK_FIELD]: claimId, ...output } = isRecord(answer) ? answer : {}
  if (await writeLine(process.stdout, JSON.stringify(output))) await acknowledge(identity, claimId)
}
