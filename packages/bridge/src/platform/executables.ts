import { accessSync, constants, statSync } from 'node:fs'
import { posix, win32 } from 'node:path'
import { type Environment, envValue, type Platform, pathSeparator } from './environment'

const DEFAULT_PATHEXT = '.COM;.EXE;.BAT;.CMD'

/** The file that a shell would run for `name`. The current folder is never searched for a bare name. */
export function resolveExecutable(
  name: string,
  env: Environment = process.env,
  platform: Platform = process.platform,
): string | undefined {
  return executableCandidates(name, env, platform).find(
    (path) => isFile(path) && (platform === 'win32' || mayRun(path)),
  )
}

export function executableCandidates(name: string, env: Environment, platform: Platform): string[] {
  const isWindows = platform === 'win32'
  const folders = (envValue(env, 'PATH', platform) ?? '').split(pathSeparator(platform)).filter(Boolean)
  const namesFolder = name.includes('/') || (isWindows && name.includes('\\'))
  const paths = namesFolder ? [name] : folders.map((folder) => (isWindows ? win32 : posix).join(folder, name))
  if (!isWindows) return paths
  const extensions = (envValue(env, 'PATHEXT', platform) ?? DEFAULT_PATHEXT).split(';').filter(Boolean)
  if (win32.extname(name)) extensions.unshift('')
  return paths.flatMap((path) => extensions.map((extension) => path + extension))
}

export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile()
  } catch {
    return false
  }
}

function mayRun(path: string): boolean {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}
