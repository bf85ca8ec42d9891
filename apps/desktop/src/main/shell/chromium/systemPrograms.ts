import { spawn } from 'node:child_process'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { systemOpener } from '@varlo/protocol/node/systemOpener'
import type { PowerEvent } from '../../../shared/desktopInterface'

// Some openers stay for as long as the program that they started.
const OPENER_WAIT_MS = 2000

const POWER_SIGNALS: [signal: string, event: PowerEvent][] = [
  ['PrepareForSleep (true,)', 'suspend'],
  ['PrepareForSleep (false,)', 'resume'],
  ['PrepareForShutdown (true,)', 'shutdown'],
]

export function applicationDataFolder(): string {
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  if (process.platform === 'win32') return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
  return process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
}

/** Opens an address or a folder with the person's own program for it. */
export function openWithSystem(target: string): Promise<boolean> {
  const [program, ...args] = systemOpener(target)
  return new Promise((resolve) => {
    const opener = spawn(program, args, { stdio: 'ignore', detached: true })
    opener.once('error', () => resolve(false)).once('exit', (code) => resolve(code === 0))
    setTimeout(() => resolve(true), OPENER_WAIT_MS).unref()
  })
}

/** On Linux, the login manager announces sleep and shutdown. Returns the function that stops watching. */
export function watchPower(listener: (event: PowerEvent) => void): () => void {
  if (process.platform !== 'linux') return () => {}
  // The shell ends the monitor when its input closes, so it doesn't outlive a main process that was killed.
  const script = 'gdbus monitor --system --dest org.freedesktop.login1 & read -r _; kill $!'
  const monitor = spawn('/bin/sh', ['-c', script], { stdio: ['pipe', 'pipe', 'ignore'], detached: true })
  monitor.on('error', () => {})
  createInterface(monitor.stdout).on('line', (line) => {
    for (const [signal, event] of POWER_SIGNALS) if (line.endsWith(signal)) listener(event)
  })
  return () => monitor.stdin.destroy()
}
