import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { App as RealApp, RelaunchOptions } from 'electron'
import { isPrevented } from './events'
import { note, SETTING } from './setting'

export const VERSION = '45.8.2'
const MAIL_EVERY_MS = 50

/** What another process lays down for the running app. */
type Mail = { launch: [args: string[], folder: string, additionalData: unknown] } | { emit: [string, ...unknown[]] }

/** What the app does with its windows as it quits. */
export interface OpenWindow {
  mayClose(): boolean
  destroy(): void
}

class App extends EventEmitter {
  readonly isPackaged = SETTING.isPackaged === true
  readonly userAgentFallback =
    `Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/150.0.0.0 Electron/${VERSION} Safari/537.36`
  readonly switches: string[] = []
  readonly windows = new Set<OpenWindow>()
  readonly commandLine = {
    appendSwitch: (name: string, value?: string) => {
      this.switches.push(value === undefined ? `--${name}` : `--${name}=${value}`)
      note('appendSwitch', name, value)
    },
    getSwitchValue: (name: string) => {
      const start = `--${name}=`
      const given = [...process.argv, ...this.switches].filter((word) => word.startsWith(start))
      return given.at(-1)?.slice(start.length) ?? ''
    },
  } as Electron.CommandLine
  name = 'Electron'
  private readonly paths: Record<string, string> = {}
  private appPath = ''
  private isQuitting = false
  private hasLock = false
  private wasReady = false

  // Only macOS knows it.
  readonly setActivationPolicy = (
    SETTING.platform === 'darwin' ? (policy: string) => note('setActivationPolicy', policy) : undefined
  ) as RealApp['setActivationPolicy']

  isReady(): boolean {
    return this.wasReady
  }

  whenReady(): Promise<void> {
    return this.wasReady ? Promise.resolve() : new Promise((resolve) => this.once('ready', () => resolve()))
  }

  /** For what Electron refuses before the event `ready`. */
  requireReady(what: string): void {
    if (!this.wasReady) throw new Error(`${what} before app is ready`)
  }

  /** Not before the entry module has finished. */
  becomeReady(): void {
    this.wasReady = true
    this.emit('ready', {}, {})
    // Once each: a second signal ends the process without asking.
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => this.quit())
  }

  setName(name: string): void {
    this.name = name
  }

  getAppPath(): string {
    return this.appPath
  }

  setAppPath(path: string): void {
    this.appPath = path
  }

  getPath(name: string): string {
    const appData = process.env.XDG_CONFIG_HOME || join(homedir(), '.config')
    const known = { home: homedir(), appData, userData: join(appData, this.name), exe: process.execPath, ...this.paths }
    const path = Reflect.get(known, name)
    if (typeof path !== 'string') throw new Error(`Failed to get '${name}' path`)
    return path
  }

  setPath(name: string, path: string): void {
    this.getPath(name)
    this.paths[name] = path
  }

  async getFileIcon(): Promise<Electron.NativeImage> {
    throw new Error('Failed to get file icon.')
  }

  setAppUserModelId(id: string): void {
    note('setAppUserModelId', id)
  }

  setAsDefaultProtocolClient(...args: [string, string?, string[]?]): boolean {
    note('setAsDefaultProtocolClient', ...args)
    return true
  }

  getLoginItemSettings(): Electron.LoginItemSettings {
    return { openAtLogin: false, executableWillLaunchAtLogin: false } as Electron.LoginItemSettings
  }

  setLoginItemSettings(settings: Electron.Settings): void {
    note('setLoginItemSettings', settings)
  }

  requestSingleInstanceLock(additionalData?: Record<string, unknown>): boolean {
    if (this.hasLock) return true
    const lock = join(this.getPath('userData'), 'electron-lock')
    const holder = existsSync(lock) ? Number(readFileSync(lock, 'utf8')) : 0
    if (holder && isRunning(holder)) {
      layDown(this.getPath('userData'), { launch: [reordered(), process.cwd(), additionalData ?? null] })
      return false
    }
    writeFileSync(lock, String(process.pid))
    process.on('exit', () => rmSync(lock, { force: true }))
    setInterval(() => this.wasReady && this.takeMail(), MAIL_EVERY_MS).unref()
    this.hasLock = true
    return true
  }

  relaunch({ execPath = process.execPath, args = process.argv.slice(1) }: RelaunchOptions = {}): void {
    note('relaunch', execPath, args)
    const cwd = process.cwd()
    process.on('exit', () => spawn(execPath, args, { cwd, detached: true, stdio: 'ignore' }).unref())
  }

  /** A call inside its own `before-quit` is undone when that event is then prevented, as in the real one. */
  quit(): void {
    if (this.isQuitting) return
    this.isQuitting = !isPrevented(this, 'before-quit')
    if (!this.isQuitting) return
    if (this.windows.size === 0) this.shutDown()
    for (const window of this.windows) if (window.mayClose()) window.destroy()
    if (this.windows.size > 0) this.isQuitting = false
  }

  exit(code = 0): void {
    this.emit('quit', {}, code)
    process.exit(code)
  }

  windowClosed(window: OpenWindow): void {
    if (!this.windows.delete(window) || this.windows.size > 0) return
    if (this.isQuitting) this.shutDown()
    else if (!this.emit('window-all-closed')) this.quit()
  }

  private shutDown(): void {
    if (isPrevented(this, 'will-quit')) this.isQuitting = false
    else this.exit(0)
  }

  private takeMail(): void {
    const folder = mailFolder(this.getPath('userData'))
    for (const name of readdirSync(folder).sort()) {
      if (!name.endsWith('.json')) continue
      const mail: Mail = JSON.parse(readFileSync(join(folder, name), 'utf8'))
      rmSync(join(folder, name))
      if ('launch' in mail) this.emit('second-instance', {}, ...mail.launch)
      else isPrevented(this, mail.emit[0], {}, ...mail.emit.slice(1))
    }
  }
}

export const app = new App()

/** Also for tests, which play the system: `open-url` and `activate` of macOS reach the app so. */
export function layDown(userData: string, mail: Mail): void {
  const file = join(mailFolder(userData), `${process.hrtime.bigint()}`)
  writeFileSync(file, JSON.stringify(mail))
  renameSync(file, `${file}.json`)
}

function mailFolder(userData: string): string {
  const folder = join(userData, 'electron-mail')
  mkdirSync(folder, { recursive: true })
  return folder
}

/** Chromium puts the switches first, knows only values after "=", and adds some of its own. */
function reordered(): string[] {
  const [program = '', ...args] = process.argv
  const isSwitch = (word: string) => word.startsWith('-')
  const added = ['--original-process-start-time=13400000000000000']
  return [program, ...args.filter(isSwitch), ...added, ...args.filter((word) => !isSwitch(word))]
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
