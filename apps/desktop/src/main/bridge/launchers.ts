import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { psQuote, shQuote } from '@varlo/protocol/quoting'
import type { Launch } from '../launch'

/** The folder with the launchers of the command-line programs; a development run has none. */
export function launcherDir({ isDevelopment, resourcesDir }: Launch): string | undefined {
  const folder = join(resourcesDir, 'bin')
  return !isDevelopment && existsSync(folder) ? folder : undefined
}

/** What a person types to run this app's bridge. */
export function bridgeCommand(launchers: string | undefined, platform: string, ownHome?: string): string {
  if (!launchers) return 'varlo-bridge'
  if (ownHome) {
    const setting =
      platform === 'win32' ? `$env:VARLO_BRIDGE_HOME = ${psQuote(ownHome)};` : `VARLO_BRIDGE_HOME=${shQuote(ownHome)}`
    return `${setting} ${bridgeCommand(launchers, platform)}`
  }
  return platform === 'win32' ? `& ${psQuote(`${launchers}\\varlo-bridge.cmd`)}` : shQuote(`${launchers}/varlo-bridge`)
}
