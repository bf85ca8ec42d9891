import { readdir, readFile } from 'node:fs/promises'
import { join, posix, win32 } from 'node:path'
import { isFile } from '@varlo/bridge/platform'
import type { AppCommand } from '../../shared/commandsSpec'
import { loginShellPath, runOsascript, runPowerShell } from './systemTools'

const LINUX_DEFAULT_PATH = ['/usr/local/sbin', '/usr/local/bin', '/usr/sbin', '/usr/bin', '/sbin', '/bin']
const MAC_USUAL_PATH = ['/usr/local/bin', '/usr/bin', '/bin', '/usr/sbin', '/sbin']

export interface UnixDeps {
  platform: 'darwin' | 'linux'
  launchers: string
  shellPath(): Promise<string[] | null>
  defaultPath(): Promise<string[]>
  linkDir: string
  osascript(script: string, args: string[]): Promise<void>
  appImage: boolean
}

export interface WindowsDeps {
  platform: 'win32'
  launchers: string
  env: NodeJS.ProcessEnv
  powershell(script: string, env: Record<string, string>): Promise<string>
  envKey: string
  exists(path: string): boolean
}

export type CliDeps = UnixDeps | WindowsDeps

/** Nothing outside the installed app, and on a system that the app isn't made for. */
export function cliDeps(launchers: string | undefined): CliDeps | undefined {
  const { platform, env } = process
  if (!launchers) return undefined
  if (platform === 'win32')
    return { platform, launchers, env, powershell: runPowerShell, envKey: 'Environment', exists: isFile }
  if (platform !== 'darwin' && platform !== 'linux') return undefined
  const isMac = platform === 'darwin'
  return {
    platform,
    launchers,
    shellPath: () => loginShellPath(env),
    defaultPath: async () => (isMac ? macDefaultPath() : LINUX_DEFAULT_PATH),
    linkDir: isMac ? '/usr/local/bin' : '/usr/bin',
    osascript: runOsascript,
    appImage: !isMac && Boolean(env.APPIMAGE),
  }
}

export function launcherFor({ platform, launchers }: CliDeps, name: AppCommand): string {
  return platform === 'win32' ? win32.join(launchers, `${name}.cmd`) : posix.join(launchers, name)
}

export async function macDefaultPath(etc = '/etc'): Promise<string[]> {
  const linesOf = async (file: string) =>
    (await readFile(file, 'utf8')).split('\n').flatMap((line) => line.trim() || [])
  const folders = [...(await linesOf(join(etc, 'paths')).catch(() => MAC_USUAL_PATH))]
  for (const name of (await readdir(join(etc, 'paths.d')).catch(() => [])).sort()) {
    folders.push(...(await linesOf(join(etc, 'paths.d', name)).catch(() => [])))
  }
  return folders
}
