import { psQuote, shQuoteIfNeeded } from '@varlo/protocol/quoting'
import type { BridgeCliStatus } from '../../../shared/commandsSpec'
import { desktop } from './desktop'

/** What a person types to run this app's `varlo` in any terminal, with these settings. */
export function varloProgram(
  status: BridgeCliStatus | null | undefined,
  settings: Record<string, string> = {},
): string {
  const isWindows = desktop.platform === 'win32'
  const tool = status?.tools.find(({ name }) => name === 'varlo')
  const launcher = tool && (tool.state !== 'ours' || tool.relativeFirst) ? tool.launcher : undefined
  const program = launcher ? (isWindows ? `& ${psQuote(launcher)}` : shQuoteIfNeeded(launcher)) : 'varlo'
  const set = Object.entries(settings).map(([name, value]) =>
    isWindows ? `$env:${name} = ${psQuote(value)};` : `${name}=${shQuoteIfNeeded(value)}`,
  )
  return [...set, program].join(' ')
}
