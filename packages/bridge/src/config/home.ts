import { homedir } from 'node:os'
import { join, resolve, win32 } from 'node:path'
import { removeFolder } from '@varlo/protocol/node/whileBusy'
import type { Environment, Platform } from '../platform/environment'

export const PROFILES_FOLDER = 'profiles'
const PAIRING_FILES = ['threads.json', 't3-threads.json', PROFILES_FOLDER]

export function bridgeHome(env: Environment = process.env, platform: Platform = process.platform): string {
  if (env.VARLO_BRIDGE_HOME) return resolve(env.VARLO_BRIDGE_HOME)
  if (platform !== 'win32') return join(homedir(), '.varlo-zozu')
  return win32.join(env.LOCALAPPDATA ?? win32.join(homedir(), 'AppData', 'Local'), 'Varlo Roda', 'bridge')
}

/** Every pairing is a new machine, perhaps of another team, so nothing kept for the old one may reach it. */
export async function forgetPairingFiles(home: string): Promise<void> {
  await Promise.all(PAIRING_FILES.map((name) => removeFolder(join(home, name))))
}
