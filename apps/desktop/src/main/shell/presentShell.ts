import { existsSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'

export { findBrowser } from './chromium/findBrowser'
export { asOurApp } from './electron/infoPlist'

export interface PresentShell {
  name: 'electron' | 'chromium'
  /** The program that runs the main process's script. */
  program: string
  /** For after the script's name: what the program has to know before the script runs. */
  switches: string[]
}

/** Electron where its binary is installed and has a display, unless `VARLO_SHELL` says "chromium". */
export function presentShell(env: NodeJS.ProcessEnv = process.env): PresentShell {
  const electron = env.VARLO_SHELL !== 'chromium' && hasDisplay(env) && findElectron(env)
  if (!electron) return { name: 'chromium', program: process.execPath, switches: [] }
  // Electron refuses to sandbox itself as root.
  return { name: 'electron', program: electron, switches: process.getuid?.() === 0 ? ['--no-sandbox'] : [] }
}

export function hasDisplay(env: NodeJS.ProcessEnv = process.env): boolean {
  return process.platform !== 'linux' || Boolean(env.DISPLAY || env.WAYLAND_DISPLAY)
}

/** Not by importing the package: that starts a download when the binary is missing. */
function findElectron(env: NodeJS.ProcessEnv): string | undefined {
  // The package's own setting for a binary that lies elsewhere.
  if (env.ELECTRON_OVERRIDE_DIST_PATH) return join(env.ELECTRON_OVERRIDE_DIST_PATH, 'electron')
  const folder = dirname(createRequire(import.meta.url).resolve('electron'))
  const pathFile = join(folder, 'path.txt')
  const binary = existsSync(pathFile) && join(folder, 'dist', readFileSync(pathFile, 'utf8'))
  return binary && existsSync(binary) ? binary : undefined
}
