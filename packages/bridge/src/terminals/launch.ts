import { randomBytes } from 'node:crypto'
import type { Received } from '@varlo/protocol'
import type { Bridge } from '../bridge'
import { withBridgeHooks } from '../claudeHooks/settings'
import { allowedAccess } from '../machineRules'
import { type Environment, expandHome, prependPath, type ShellChoice, terminalShell } from '../platform'
import { withoutMachineAuth } from '../profiles/machineAuth'
import { BridgeTerminal } from './terminal'

const SCREEN = { name: 'xterm-256color', cols: 120, rows: 30 }
const plainColors = { NO_COLOR: '1' }

export type TerminalRequest = Omit<Received<'start_terminal'>, 'v' | 'type'> & { isPersonal: boolean }

/** The program to run. A harness's command line is rewritten here; the room still sees the one it sent. */
export async function prepareProgram(bridge: Bridge, request: TerminalRequest): Promise<ShellChoice> {
  const userShell = isOneShot(request)
  const command = request.command && !userShell ? await withBridgeHooks(bridge, request.command) : request.command
  return terminalShell(command, bridge.environment, process.platform, { userShell })
}

/** Starts the program and tells the room. Nothing here waits, so no stop or deletion can come in between. */
export function launch(bridge: Bridge, request: TerminalRequest, program: ShellChoice, profileEnv?: Environment) {
  const { terminalId: id, startedBy, isPersonal, usesSlot, profileId } = request
  const access = allowedAccess(request.access, bridge.machine)
  const cwd = expandHome(request.cwd) || process.cwd()
  const secret = randomBytes(32).toString('base64url')
  const env = profileEnv ? { ...withoutMachineAuth(bridge.environment), ...profileEnv } : bridge.environment
  const identity = {
    VARLO_TERMINAL_REF: id,
    VARLO_TERMINAL_SECRET: secret,
    VARLO_BRIDGE_SOCKET: bridge.options.socketPath,
  }
  const options = { ...SCREEN, cwd, env: programEnvironment({ ...env, ...identity }, request) }
  const child = bridge.options.terminalHost.spawn(program.file, program.args, options)
  const facts = { id, secret, process: child, cwd, access, startedBy, isPersonal, usesSlot, profileId }
  const terminal = new BridgeTerminal(facts, bridge.outbox)
  bridge.terminals.add(terminal)

  const command = request.command || program.label
  const adapter = bridge.options.adapters?.find((candidate) => candidate.matches(command))
  void bridge.outbox.emit({
    type: 'terminal_started',
    terminalId: isPersonal ? undefined : id,
    localRef: id,
    title: command,
    tool: adapter?.name ?? 'shell',
    cwd: request.cwd,
    access,
  })
  terminal.report({ state: 'unknown' })
  const follower = adapter?.start?.({ command, cwd, env, report: (update) => terminal.report(update) })
  terminal.whileShared.addEventListener('abort', () => follower?.close())
  if (access !== request.access) void bridge.outbox.emit({ type: 'terminal_access', terminalId: id, access })
}

function programEnvironment(env: Environment, request: TerminalRequest): Environment {
  const withLaunchers = prependPath(env, env.VARLO_BRIDGE_BIN_DIR)
  if (!request.noColor && !isOneShot(request)) return withLaunchers
  const { FORCE_COLOR: _forced, ...plain } = withLaunchers
  return { ...plain, ...plainColors }
}

/** A plain shell run with one command: an agent will read its output as text. */
function isOneShot({ harness, command }: TerminalRequest): boolean {
  return harness === 'shell' && Boolean(command)
}
