import { existsSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { EOL } from 'node:os'
import { join, relative } from 'node:path'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import { psQuote, shQuote } from '@varlo/protocol/quoting'
import type { Launch } from '../launch'
import type { ShellFacts } from '../shell/desktopShell'

/** The folder with the launchers of the command-line programs; a development run has none. */
export function launcherDir({ isDevelopment, resourcesDir }: Launch): string | undefined {
  const folder = join(resourcesDir, 'bin')
  return !isDevelopment && existsSync(folder) ? folder : undefined
}

/**
 * Under Electron the launchers run on it, so that a computer needs no Node. Only the running app knows that it starts.
 * An installed one they find by themselves: its folder may be read-only, or signed.
 */
export async function tellLaunchers(
  resourcesDir: string,
  { executable, scriptMode, isInstalled }: Pick<ShellFacts, 'executable' | 'scriptMode' | 'isInstalled'>,
) {
  if (isInstalled) return
  const file = join(resourcesDir, 'executable')
  const isNode = Object.keys(scriptMode).length === 0
  const way = relative(join(resourcesDir, 'bin'), executable)
  await (isNode ? rm(file, { force: true }) : replaceFile(file, way + EOL))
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
