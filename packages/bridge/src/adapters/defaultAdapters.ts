import type { Platform } from '../platform'
import { vudExecutable } from '../vud/vudCli'
import { ClaudeCodeAdapter } from './claude'
import { isCommand } from './commandLine'
import { HerdrAdapter } from './herdr'
import { available } from './process'
import type { T3Options } from './t3/options'
import { t3Executable } from './t3/pairing'
import { T3CodeAdapter } from './t3/t3code'
import { TmuxAdapter } from './tmux'
import type { Adapter } from './types'
import { VudAdapter } from './vud'

const CodexAdapter = namedOnly('codex', 'codex')
const HermesAdapter = namedOnly('hermes-agent', 'hermes')

/** The first that matches a terminal's command names its tool. */
export function defaultAdapters(platform: Platform = process.platform, t3: T3Options = {}): Adapter[] {
  return [
    ClaudeCodeAdapter,
    CodexAdapter,
    HermesAdapter,
    ...(platform === 'win32' ? [] : [new HerdrAdapter(), new TmuxAdapter()]),
    new VudAdapter({ executable: vudExecutable() }),
    new T3CodeAdapter({ executable: t3Executable(), project: process.env.VARLO_T3_PROJECT || undefined, ...t3 }),
  ]
}

export function availableTools(adapters: Adapter[]): string[] {
  return adapters.filter(({ executable }) => available(executable)).map(({ name }) => name)
}

/** A harness whose own folder follows it, from inside its terminal. */
function namedOnly(name: string, executable: string): Adapter {
  return { name, executable, matches: (command) => isCommand(command, executable) }
}
