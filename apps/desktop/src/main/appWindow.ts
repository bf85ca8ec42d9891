import { retryDelay } from '@varlo/protocol/retryDelay'
import { isSafeToOpen } from '@varlo/room-host/localRoom'
import type { DesktopPushes } from '../shared/desktopInterface'
import { APP_ORIGIN } from '../shared/origins'
import { APP_NAME, APP_VERSION } from './buildSettings'
import type { Launch } from './launch'
import { inGym, isWebAddress, opensOutside } from './launchRules'
import { log } from './log/log'
import { logWindowEvent } from './log/logEvents'
import type { DesktopShell, ShellWindow, WindowOptions } from './shell/desktopShell'

// The buttons' centres then sit on the centre line of the 52-pixel title row.
const TRAFFIC_LIGHTS = { x: 16, y: 19 }

const LONGEST_RELOAD_PAUSE_MS = 60_000
/** A page that has lived for so long didn't die of being loaded. */
const SOUND_LIFE_MS = 60_000

type Page = Pick<WindowOptions, 'surfaces' | 'onFailure'>

/** The app's one window. On macOS the app outlives it, so it may be closed and opened again. */
export class AppWindow {
  private window: ShellWindow | undefined
  private page: Page | undefined
  private listening: ShellWindow | undefined
  private isSettingsPending = false
  private crashes = 0
  private crashedAt = Number.NEGATIVE_INFINITY

  constructor(
    private readonly shell: Pick<DesktopShell, 'openWindow' | 'openOutside'>,
    private readonly launch: Pick<Launch, 'startPath' | 'isQuiet'>,
  ) {}

  /** Opens the window for the first time. */
  start(page: Page): void {
    this.page = page
    this.createWindow()
  }

  createWindow(): void {
    const { shell, launch, page } = this
    if (!page || this.isOpen()) return
    const hasVirtualDisplay = process.platform === 'linux' && process.env.VARLO_GYM_XVFB === '1'
    this.window = shell.openWindow({
      address: APP_ORIGIN + launch.startPath,
      title: APP_NAME,
      userAgent: `${APP_NAME}/${APP_VERSION}`,
      size: { width: 1320, height: 840 },
      minimumSize: { width: 960, height: 600 },
      background: '#121212',
      buttonsAt: TRAFFIC_LIGHTS,
      hidden: inGym(launch.startPath) && !hasVirtualDisplay,
      muted: launch.isQuiet,
      onEvent: logWindowEvent,
      onLeave: (address) => this.openOutside(address),
      ...page,
    })
  }

  isOpen(): boolean {
    return this.current() !== undefined
  }

  /** A page that is still loading, or signing in, hears no push. */
  isListening(): boolean {
    return this.isOpen() && this.listening === this.window
  }

  startListening(): void {
    this.listening = this.window
  }

  hasFocus(): boolean {
    return this.current()?.hasFocus() ?? false
  }

  /** Opens it where it was closed. */
  bringForward(): void {
    const window = this.current()
    if (window) window.bringForward()
    else this.createWindow()
  }

  push<Name extends keyof DesktopPushes>(name: Name, ...carried: DesktopPushes[Name]): void {
    this.current()?.push(`varlo.${name}`, carried)
  }

  /** The page's process has died. One that dies again at once is loaded with growing pauses. */
  loadAgain(now = performance.now()): void {
    this.listening = undefined
    if (now - this.crashedAt > SOUND_LIFE_MS) this.crashes = 0
    this.crashedAt = now
    const pauseMs = this.crashes === 0 ? 0 : retryDelay(this.crashes, 1000, LONGEST_RELOAD_PAUSE_MS)
    this.crashes++
    setTimeout(() => this.current()?.reload(), pauseMs).unref()
  }

  async dragFile(path: string): Promise<void> {
    await this.current()?.dragFile?.(path)
  }

  destroy(): void {
    this.current()?.destroy()
  }

  openOutside(address: string): void {
    if (opensOutside(address, this.launch.startPath)) {
      this.openInBrowser(address).catch(() => log.warn('window', 'no browser opened the link'))
    } else if (isWebAddress(address)) console.log(`Varlo Roda: the gym didn't open ${address}`)
  }

  /** A new window can't hear a push yet: it asks `takeOpenSettings` once its shell is up. */
  openSettings(): void {
    if (this.isOpen()) {
      this.bringForward()
      this.push('onOpenSettings')
    } else {
      this.isSettingsPending = true
      this.createWindow()
    }
  }

  takeOpenSettings(): boolean {
    const wasPending = this.isSettingsPending
    this.isSettingsPending = false
    return wasPending
  }

  /** The browser will send a file's address to whatever listens there. */
  private async openInBrowser(address: string): Promise<void> {
    if (await isSafeToOpen(address)) await this.shell.openOutside(address)
    else log.warn('window', 'no link to a room that is down was opened')
  }

  private current(): ShellWindow | undefined {
    return this.window?.isDestroyed() ? undefined : this.window
  }
}
