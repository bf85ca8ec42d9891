import { parseJson } from '@varlo/protocol/json'
import { type Env, withHome } from '../home'
import { claudeHook, type HookEvent, isHookEvent } from '../joined/claudeHook'
import { failureLine } from './failure'
import type { Streams } from './streams'

export interface HookCall {
  event: HookEvent
  home?: string
}

/** Knows the words that `varlo join` writes into hooks. Any other spelling goes through the parser. */
export function hookCall([command, harness, event, ...options]: string[]): HookCall | undefined {
  if (command !== 'hook' || harness !== 'claude' || !isHookEvent(event)) return undefined
  if (options.length === 0) return { event }
  return options.length === 2 && options[0] === '--home' ? { event, home: options[1] } : undefined
}

/** Answers the exit code. */
export async function runHook({ event, home }: HookCall, env: Env, { stdin, out, err }: Streams): Promise<number> {
  try {
    const answer = await claudeHook(event, parseJson(await stdin()), withHome(env, home))
    if (answer.stdout) await out(answer.stdout)
    if (answer.stderr) await err(answer.stderr)
    await answer.ack?.()
    return answer.code
  } catch (error) {
    await err(failureLine(error, false))
    return 1
  }
}
