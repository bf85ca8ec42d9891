import type { EventEmitter } from 'node:events'
import { app, BrowserWindow, nativeImage, type WebContents } from 'electron'
import { originOf } from '../../../shared/origins'
import { type ShellWindow, WINDOW_STATES, type WindowOptions } from '../desktopShell'
import { KeptFrames } from '../keptFrames'
import { PUSH, SURFACES_SWITCH } from './channels'
import { offerTextMenu } from './menus'

export class ElectronWindow implements ShellWindow {
  private readonly window: BrowserWindow
  private readonly home: string | undefined

  constructor(options: WindowOptions, preload: string) {
    this.home = originOf(options.address)
    this.window = new BrowserWindow(browserWindowOptions(options, preload))
    this.window.webContents.setAudioMuted(options.muted)
    this.window.webContents.setUserAgent(`${app.userAgentFallback} ${options.userAgent}`)
    if (process.platform !== 'darwin') this.window.setMenuBarVisibility(false)
    offerTextMenu(this.window)
    this.reportEvents(options)
    this.keepAtHome(options)
    this.keepFramesAtHome()
    this.allowOwnSound()
    // A failure is reported through `did-fail-load`.
    this.window.loadURL(options.address).catch(() => {})
  }

  shows(contents: WebContents | null | undefined): boolean {
    return !this.isDestroyed() && contents === this.window.webContents
  }

  isHome(address: string | undefined): boolean {
    return address !== undefined && originOf(address) === this.home
  }

  isDestroyed(): boolean {
    return this.window.isDestroyed()
  }

  hasFocus(): boolean {
    return this.window.isFocused()
  }

  bringForward(): void {
    if (this.window.isMinimized()) this.window.restore()
    this.window.show()
    this.window.focus()
  }

  push(channel: string, carried: unknown[]): void {
    this.window.webContents.send(PUSH, channel, carried)
  }

  reload(): void {
    this.window.webContents.reload()
  }

  destroy(): void {
    this.window.destroy()
  }

  async dragFile(file: string): Promise<void> {
    const icon = await app.getFileIcon(file, { size: 'normal' }).catch(() => nativeImage.createEmpty())
    if (!this.isDestroyed()) this.window.webContents.startDrag({ file, icon })
  }

  private reportEvents({ onEvent }: WindowOptions): void {
    const events: EventEmitter = this.window
    for (const name of WINDOW_STATES) events.on(name, () => onEvent({ name }))
    this.window.webContents.on('did-finish-load', () => onEvent({ name: 'loaded' }))
    this.window.webContents.on('did-fail-load', (_event, code, _reason, _address, isMainFrame) => {
      if (isMainFrame) onEvent({ name: 'load failed', code })
    })
  }

  private keepAtHome({ onLeave }: WindowOptions): void {
    const { webContents } = this.window
    webContents.setWindowOpenHandler(({ url }) => {
      onLeave(url)
      return { action: 'deny' }
    })
    webContents.on('will-navigate', (event) => {
      if (this.isHome(event.url)) return
      event.preventDefault()
      onLeave(event.url)
    })
    webContents.on('will-redirect', (event) => {
      if (event.isMainFrame && !this.isHome(event.url)) event.preventDefault()
    })
  }

  private keepFramesAtHome(): void {
    const frames = new KeptFrames<number>()
    const { webContents } = this.window
    const keep = (event: Electron.Event<Electron.WebContentsWillFrameNavigateEventParams>) => {
      const { frame, url, isMainFrame } = event
      if (isMainFrame) return
      const around: number[] = []
      for (let outer = frame?.parent; outer; outer = outer.parent) around.push(outer.frameTreeNodeId)
      if (!frame || !frames.mayNavigate(frame.frameTreeNodeId, url, around)) event.preventDefault()
    }
    webContents.on('will-frame-navigate', keep)
    webContents.on('will-redirect', keep)
  }

  /** The app rings and chimes before anyone has pressed anything. Frames stay silent until someone presses them. */
  private allowOwnSound(): void {
    const { webContents } = this.window
    webContents.on('dom-ready', () => void webContents.executeJavaScript('0', true).catch(() => {}))
  }
}

function browserWindowOptions(options: WindowOptions, preload: string): Electron.BrowserWindowConstructorOptions {
  return {
    ...options.size,
    minWidth: options.minimumSize.width,
    minHeight: options.minimumSize.height,
    title: options.title,
    backgroundColor: options.background,
    show: !options.hidden,
    paintWhenInitiallyHidden: true,
    ...(process.platform === 'darwin' && { titleBarStyle: 'hiddenInset', trafficLightPosition: options.buttonsAt }),
    webPreferences: {
      preload,
      additionalArguments: [SURFACES_SWITCH + encodeURIComponent(JSON.stringify(options.surfaces))],
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      webSecurity: true,
      spellcheck: false,
      autoplayPolicy: 'document-user-activation-required',
      backgroundThrottling: false,
    },
  }
}
