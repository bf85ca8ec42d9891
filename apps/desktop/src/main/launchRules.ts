import { isAbsolute, join, relative } from 'node:path'
import { channelOf } from '../shared/updateSpec'
import { APP_NAME } from './buildSettings'

/** Takes both `--name=value` and `--name value`. */
export function switchValue(args: string[], name: string): string | undefined {
  const joined = args.find((argument) => argument.startsWith(`${name}=`))
  const value = joined?.slice(name.length + 1) ?? (args.includes(name) ? args[args.indexOf(name) + 1] : undefined)
  return value || undefined
}

export function dataFolderName(isDevelopment: boolean, version: string): string {
  if (isDevelopment) return `${APP_NAME} (development)`
  return channelOf(version) === 'test' ? `${APP_NAME} (test)` : APP_NAME
}

export function logsFolder(run: { platform: string; home: string; dataFolder: string; separateData: boolean }): string {
  const usesSystemFolder = run.platform === 'darwin' && !run.separateData
  return usesSystemFolder ? join(run.home, 'Library', 'Logs', APP_NAME) : join(run.dataFolder, 'logs')
}

export function isDisposable(dataFolder: string, tempFolder: string): boolean {
  const way = relative(tempFolder, dataFolder)
  return way !== '' && !way.startsWith('..') && !isAbsolute(way)
}

export function inGym(startPath: string): boolean {
  return startPath.startsWith('/gym.html')
}

/** The gym stores preferences in the profile that it runs with. */
export function startPathAllowed(
  startPath: string,
  run: { isDevelopment: boolean; dataFolder: string; tempFolder: string },
): boolean {
  return !inGym(startPath) || (run.isDevelopment && isDisposable(run.dataFolder, run.tempFolder))
}

export function isWebAddress(address: string): boolean {
  return /^https?:\/\//.test(address)
}

/** The gym clicks every button, and its sample links would open browser tabs. */
export function opensOutside(address: string, startPath: string): boolean {
  return isWebAddress(address) && !inGym(startPath)
}
