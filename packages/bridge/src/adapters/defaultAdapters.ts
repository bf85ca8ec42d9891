import { type Platform, resolveExecutable } from '../platform'
import { isCommand } from './commandLine'
import { herdrAdapter } from './herdr'
import { tmuxAdapter } from './tmux'
import type { Adapter } from './types'

/** The first that matches a terminal's command names its tool. */
export function defaultAdapters(platform: Platform = process.platform): Adapter[] {
  return [
    namedOnly('claude', 'claude'),
    namedOnly('codex', 'codex'),
    namedOnly('hermes-agent', 'hermes'),
    ...(platform === 'win32' ? [] : [herdrAdapter(), tmuxAdapter()]),
  ]
}

export function availableTools(adapters: Adapter[]): string[] {
  return adapters.filter(({ executable }) => resolveExecutable(executable)).map(({ name }) => name)
}

/** A harness that can't be watched from outside. */
function namedOnly(name: string, executable: string): Adapter {
  return { name, executable, matches: (command) => isCommand(command, executable) }
}
