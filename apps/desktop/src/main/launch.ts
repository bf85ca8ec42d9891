import { mkdirSync, realpathSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { BUILT_IN_ROOM_URL } from '@varlo/protocol/buildSettings'
import { APP_VERSION } from './buildSettings'
import { dataFolderName, isDisposable, switchValue } from './launchRules'
import type { ShellOptions } from './shell/desktopShell'

/** How this run of the main process was started. */
export interface Launch {
  args: string[]
  /** It takes its pages from `devServer`. A clone that `npm start` built runs like the installed app. */
  isDevelopment: boolean
  devServer: string | undefined
  /** From `--user-data-dir`. */
  chosenDataFolder: string | undefined
  /** A second person on this computer has a bridge of their own: in a shared home, their quit would end the other's runs. */
  ownBridgeHome: string | undefined
  startPath: string
  isQuiet: boolean
  fakeMedia: boolean
  resourcesDir: string
  rendererDir: string
}

export function readLaunch(entryAddress: string): Launch {
  const { env } = process
  const args = process.argv.slice(1)
  const chosen = switchValue(args, '--user-data-dir')
  const resourcesDir = dirname(fileURLToPath(entryAddress))
  return {
    args,
    isDevelopment: Boolean(env.VARLO_DEV_SERVER),
    devServer: env.VARLO_DEV_SERVER || undefined,
    chosenDataFolder: chosen && resolve(chosen),
    ownBridgeHome: chosen && !env.VARLO_BRIDGE_HOME ? resolve(chosen, 'bridge') : undefined,
    startPath: env.VARLO_START_PATH || '/index.html',
    isQuiet: env.VARLO_QUIET === '1',
    fakeMedia: env.VARLO_FAKE_MEDIA === '1',
    resourcesDir,
    rendererDir: join(resourcesDir, '..', 'renderer'),
  }
}

export function makeDataFolder({ chosenDataFolder, isDevelopment }: Launch, applicationData: string): string {
  const folder = chosenDataFolder ?? join(applicationData, dataFolderName(isDevelopment, APP_VERSION))
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    return folder
  } catch (cause) {
    throw new Error(`The app can't make its data folder ${folder}: free some space, or name another.`, { cause })
  }
}

/** Whoever reaches the debugging port controls the window, so it is refused for any data that matters. */
export function shellOptions(launch: Launch, applicationData: string): ShellOptions {
  const isTest = launch.args.includes('--test-window')
  if (isTest && !isDisposable(realPath(makeDataFolder(launch, applicationData)), realPath(tmpdir()))) {
    throw new Error('--test-window needs a --user-data-dir under the temp folder.')
  }
  return {
    isTest,
    headless: isTest && launch.args.includes('--headless'),
    resourcesDir: launch.resourcesDir,
    // A room on this computer has its call server here too.
    loopbackCalls:
      !BUILT_IN_ROOM_URL || (launch.isDevelopment && (launch.fakeMedia || process.env.VARLO_LOCAL_LIVEKIT === '1')),
  }
}

export function realPath(path: string): string {
  try {
    return realpathSync(path)
  } catch {
    return path
  }
}
