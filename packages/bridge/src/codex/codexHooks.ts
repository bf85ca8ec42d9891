import { createHash } from 'node:crypto'
import { type Platform, quoteCommand } from '../platform'
import { overrides } from './codexArguments'
import { inline, isTable, readValue } from './toml'

/** The hooked events and their time-outs in seconds. After that of an approval, Codex asks in the terminal. */
const HOOKS = {
  SessionStart: 30,
  UserPromptSubmit: 30,
  PreToolUse: 30,
  PostToolUse: 30,
  PermissionRequest: 600,
  Stop: 30,
  Interrupt: 3,
}
const NO_MATCHER = ['UserPromptSubmit', 'Stop', 'Interrupt', 'PreModelRequest', 'PostModelRequest']
const HURRIED = ['SessionEnd', 'Interrupt']

export type ByEvent = Record<string, string>
type Table = Record<string, unknown>
type CommandHook = { command: string; timeout?: number; async?: boolean; statusMessage?: string; matcher?: string }
type ConfigOptions = { platform?: Platform; given?: string[]; hashes?: ByEvent }

/**
 * The `-c` values that give one app server the bridge's hooks, and trust them and no others. Nothing is written into
 * the person's Codex home. `keys` are the names under which the server lists the hooks.
 */
export function codexServerConfig(bridge: string[], { platform, given = [], hashes = {} }: ConfigOptions = {}) {
  const own = givenHooks(given)
  const state = { ...(isTable(own.state) && own.state) }
  const keys: ByEvent = {}
  const values = Object.entries(HOOKS).map(([event, timeout]) => {
    const command = quoteCommand([...bridge, 'codex-hook', event], process.env, platform)
    // The last value at a key wins, so ours has to repeat the person's groups.
    const groups: unknown[] = Array.isArray(own[event]) ? own[event] : []
    const key = `/<session-flags>/config.toml:${eventLabel(event)}:${groups.length}:0`
    keys[event] = key
    state[key] = { trusted_hash: hashes[event] ?? codexHookHash(event, { command, timeout }) }
    return `hooks.${event}=${inline([...groups, { hooks: [{ type: 'command', command, timeout }] }])}`
  })
  return { values: [...values, `hooks.state=${inline(state)}`], keys }
}

/** The `hooks` table that the person's own `-c` options make. */
export function givenHooks(options: string[]): Table {
  // Keys come from a command line, and one may be called `__proto__`.
  const newTable = (): Table => Object.create(null)
  const root = newTable()
  for (const text of overrides(options)) {
    const [key = '', raw] = text.split(/=(.*)/s)
    const path = key.trim().split('.')
    if (raw === undefined || path[0] !== 'hooks') continue
    let table = root
    for (const segment of path.slice(0, -1)) {
      const next = Object.assign(newTable(), isTable(table[segment]) ? table[segment] : {})
      table[segment] = next
      table = next
    }
    table[path.at(-1) ?? ''] = readValue(raw.trim())
  }
  return isTable(root.hooks) ? root.hooks : {}
}

/** What Codex records as its trust in a hook that stands alone in its group. */
export function codexHookHash(event: string, hook: CommandHook): string {
  const { command, async = false, statusMessage, matcher } = hook
  const seconds = HURRIED.includes(event) ? Math.min(hook.timeout ?? 1, 3) : (hook.timeout ?? 600)
  // The keys stand in the order in which Codex hashes them.
  const identity = {
    event_name: eventLabel(event),
    hooks: [{ async, command, statusMessage, timeout: Math.max(seconds, 1), type: 'command' }],
    matcher: NO_MATCHER.includes(event) ? undefined : matcher,
  }
  return `sha256:${createHash('sha256').update(JSON.stringify(identity)).digest('hex')}`
}

function eventLabel(event: string): string {
  return event.replace(/\B[A-Z]/g, '_$&').toLowerCase()
}
