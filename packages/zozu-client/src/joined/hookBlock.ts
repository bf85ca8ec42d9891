import { isDeepStrictEqual } from 'node:util'
import { HOOK_TIMEOUT_S, WAITER_TIMEOUT_S } from '@varlo/protocol/claudeHooks'
import { shQuoteIfNeeded } from '@varlo/protocol/quoting'
import type { HookProgram } from '../self'
import type { HookEvent } from './claudeHook'

/** Claude Code's `hooks` setting: for each event, a list of groups. A group is known by its whole value. */
export type HookBlock = Record<string, unknown[]>

const SESSION_END_TIMEOUT_S = 10

/** The hooks hold no credential: each finds the run's token by the session id that Claude Code gives it. */
export function claudeHooks(program: HookProgram, homeWords: string[]): HookBlock {
  const group = (event: HookEvent, limits: object) => ({
    hooks: [{ type: 'command', ...commandOf(program, ['hook', 'claude', event, ...homeWords]), ...limits }],
  })
  const afterTool = { matcher: '*', ...group('post-tool-use', { timeout: HOOK_TIMEOUT_S }) }
  const waiter = (event: HookEvent) => group(event, { timeout: WAITER_TIMEOUT_S, asyncRewake: true })
  return {
    PostToolUse: [afterTool],
    PostToolUseFailure: [afterTool],
    UserPromptSubmit: [group('user-prompt-submit', { timeout: HOOK_TIMEOUT_S }), waiter('turn-start')],
    Stop: [waiter('stop')],
    StopFailure: [waiter('stop-failure')],
    SessionStart: [waiter('session-start')],
    SessionEnd: [group('session-end', { timeout: SESSION_END_TIMEOUT_S })],
  }
}

/** A session that hears through the channel still ends its run when it ends. */
export function sessionEndOnly({ SessionEnd = [] }: HookBlock): HookBlock {
  return { SessionEnd }
}

/** Appends to each event the added groups that it doesn't hold yet. */
export function withGroups(block: HookBlock, added: HookBlock): HookBlock {
  const missing = Object.entries(withoutGroups(added, block)).filter(([, groups]) => groups.length > 0)
  return {
    ...block,
    ...Object.fromEntries(missing.map(([event, groups]) => [event, [...(block[event] ?? []), ...groups]])),
  }
}

/** An event that `removed` names goes with its last group. */
export function withoutGroups(block: HookBlock, removed: HookBlock): HookBlock {
  const events = Object.entries(block).flatMap(([event, groups]): [string, unknown[]][] => {
    const gone = removed[event]
    if (!gone) return [[event, groups]]
    const kept = groups.filter((group) => !gone.some((other) => isDeepStrictEqual(group, other)))
    return kept.length > 0 ? [[event, kept]] : []
  })
  return Object.fromEntries(events)
}

function commandOf(program: HookProgram, hookWords: string[]) {
  if ('shell' in program) return { command: [program.shell, ...hookWords.map(shQuoteIfNeeded)].join(' ') }
  const [command, ...args] = program.exec
  return { command, args: [...args, ...hookWords] }
}
