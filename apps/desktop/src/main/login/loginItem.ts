import { createHash } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { type Build, channelOf, type LoginItemState } from '../../shared/updateSpec'
import { readJson, saveJson } from '../dataFiles'
import { log } from '../log/log'
import type { SystemLoginItem } from '../shell/desktopShell'
import { autostartEntry, autostartOn, repointedEntry } from './desktopEntries'

const ENTRY_NAME = 'varlo-zozu'
const MENU_FILE = `${ENTRY_NAME}.desktop`
const OFF = { on: false, needsApproval: false }

export interface LoginItemOptions {
  build: Omit<Build, 'canUpdate'>
  dataFolder: string
  /** What opens the app. */
  command: string[]
  /** A clone offers the switch, but whoever only tries it hasn't asked to see it at every login. */
  isInstalled: boolean
  /** Of a second person on this computer, whose entry is their own and opens the app with it. */
  chosenDataFolder?: string
  system: SystemLoginItem | undefined
}

/** "Open at login". The system keeps whether it is on; we only keep that our one-time default has had its turn. */
export class LoginItem {
  /** Missing where it can't be set. */
  private readonly item: SystemLoginItem | undefined
  private readonly hasOwnEntry: boolean
  private readonly defaultFile: string

  constructor(private readonly options: LoginItemOptions) {
    const { isDevelopment, platform, env } = options.build
    this.defaultFile = join(options.dataFolder, 'startup.json')
    this.hasOwnEntry = !isDevelopment && platform === 'linux'
    // An AppImage runs from a mount that is gone by the next login.
    if (this.hasOwnEntry) this.item = this.autostart(env.APPIMAGE ? [env.APPIMAGE] : options.command)
    // macOS and Windows keep one setting for the app, and that is the first person's.
    else if (!isDevelopment && !options.chosenDataFolder) this.item = options.system
  }

  applyAtLaunch(): void {
    const { item, hasOwnEntry } = this
    const {
      build: { env, version },
      isInstalled,
    } = this.options
    if (!item) return
    if (hasOwnEntry && env.APPIMAGE) this.repairMenuEntry(env.APPIMAGE)
    orWarn('open at login not set', () => {
      if (isInstalled && channelOf(version) === 'latest' && !this.isDefaultDone()) {
        item.write(true)
        log.info('startup', 'open at login turned on by default')
      } else if (hasOwnEntry && item.read().on) item.write(true)
      if (isInstalled) this.markDefaultDone()
    })
  }

  /** An update gives the AppImage a new name as the app quits, so nothing here may wait. */
  followAppImage(image: string): void {
    if (!this.hasOwnEntry) return
    this.repairMenuEntry(image)
    orWarn('open at login not moved', () => {
      if (!this.state().on) return
      const moved = this.autostart([image])
      if (!moved) throw new Error("the app's path can't go in an autostart entry")
      moved.write(true)
    })
  }

  state(): LoginItemState {
    const supported = this.item !== undefined
    try {
      return { supported, ...(this.item?.read() ?? OFF) }
    } catch {
      return { supported, ...OFF }
    }
  }

  set(on: boolean): LoginItemState {
    if (this.item) {
      this.item.write(on)
      this.markDefaultDone()
      log.info('startup', on ? 'open at login on' : 'open at login off')
    }
    return this.state()
  }

  private autostart(command: string[]): SystemLoginItem | undefined {
    const { build, chosenDataFolder: own } = this.options
    const entry = autostartEntry(own ? [...command, '--user-data-dir', own] : command)
    if (!entry) return undefined
    const name = own ? `${ENTRY_NAME}-${createHash('sha256').update(own).digest('hex').slice(0, 12)}` : ENTRY_NAME
    const file = join(build.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart', `${name}.desktop`)
    return {
      read: () => ({ ...OFF, on: autostartOn(readIfThere(file)) }),
      write(on) {
        if (!on) return rmSync(file, { force: true })
        mkdirSync(dirname(file), { recursive: true })
        writeFileSync(file, entry)
      },
    }
  }

  private repairMenuEntry(image: string): void {
    const dataHome = this.options.build.env.XDG_DATA_HOME || join(homedir(), '.local', 'share')
    const file = join(dataHome, 'applications', MENU_FILE)
    orWarn('menu launcher not moved', () => {
      const entry = readIfThere(file) ?? ''
      const repointed = repointedEntry(entry, image)
      if (repointed !== entry) writeFileSync(file, repointed)
    })
  }

  private isDefaultDone(): boolean {
    const record = readJson(this.defaultFile)
    return record === null || (isRecord(record) && record.openAtLoginDefaulted === true)
  }

  private markDefaultDone(): void {
    if (!this.isDefaultDone()) saveJson(this.defaultFile, { openAtLoginDefaulted: true }, '\n')
  }
}

function readIfThere(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if (isRecord(error) && error.code === 'ENOENT') return undefined
    throw error
  }
}

function orWarn(warning: string, work: () => void): void {
  try {
    work()
  } catch (error) {
    log.warn('startup', warning, { message: messageOf(error), code: isRecord(error) ? error.code : undefined })
  }
}
