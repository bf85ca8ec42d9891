import { execFile, spawn } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { promisify } from 'node:util'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import type { PowerEvent } from '../../../shared/desktopInterface'

const DESKTOP_ENTRY = 'varlo-roda.desktop'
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
  const [program, ...args]: [string, ...string[]] =
    process.platform === 'win32'
      ? ['rundll32', 'url.dll,FileProtocolHandler', target]
      : [process.platform === 'darwin' ? 'open' : 'xdg-open', target]
  return new Promise((resolve) => {
    const opener = spawn(program, args, { stdio: 'ignore', detached: true })
    opener.once('error', () => resolve(false)).once('exit', (code) => resolve(code === 0))
    setTimeout(() => resolve(true), OPENER_WAIT_MS).unref()
  })
}

/** On Linux, makes `command` the program for addresses of this scheme. */
export async function registerScheme(scheme: string, command: string[]): Promise<void> {
  if (process.platform !== 'linux') throw new Error('Only Electron can claim a scheme on this system.')
  const path = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications', DESKTOP_ENTRY)
  const type = `x-scheme-handler/${scheme}`
  const exec = `${command.map(entryQuote).join(' ')} %u`
  const entry = `[Desktop Entry]\nType=Application\nName=Varlo Roda\nExec=${exec}\nMimeType=${type};\nNoDisplay=true\n`
  if (entry === (await readFile(path, 'utf8').catch(() => ''))) return
  await replaceFile(path, entry)
  await promisify(execFile)('xdg-mime', ['default', DESKTOP_ENTRY, type])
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

/** A desktop entry unescapes its values once before it splits the command, hence the doubled backslashes. */
function entryQuote(word: string): string {
  return `"${word
    .replace(/["`$\\]/g, '\\$&')
    .replaceAll('\\', '\\\\')
    .replaceAll('%', '%%')}"`
}
