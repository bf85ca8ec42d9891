import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import type {
  BrowserWindowConstructorOptions,
  WebContents as RealContents,
  BrowserWindow as RealWindow,
  WebFrameMain,
} from 'electron'
import { app } from './app'
import { Browser, type Session } from './browser'
import { isPrevented } from './events'
import type { Fitting } from './fitting'
import { ipcMain } from './ipc'
import { BINDING, deliver, deliverCapture, preloadScript } from './page'
import { answerRequests } from './requests'
import { defaultSession } from './session'
import { fromPage, note, toPage } from './setting'

export interface Frame {
  frameTreeNodeId: number
  parent: Frame | null
  contents: WebContents
}

/** From the page's script: a call of its preload script, or something that it did. */
interface Message {
  id?: number
  channel?: string
  args?: unknown[]
  navigates?: string
  opens?: string
  menu?: object
  captures?: { videoRequested: boolean; audioRequested: boolean }
}

let browser: Browser | undefined
const crashed = new Map<string, () => void>()
const closed = new Map<string, () => void>()
const frames = new Map<string, Frame>()

function openBrowser({ autoplayPolicy, backgroundThrottling }: Electron.WebPreferences): Browser {
  if (browser) return browser
  const awake = ['background-timer-throttling', 'renderer-backgrounding', 'backgrounding-occluded-windows']
  const switches = [
    ...app.switches,
    ...(backgroundThrottling === false ? awake.map((name) => `--disable-${name}`) : []),
  ]
  if (autoplayPolicy) switches.push(`--autoplay-policy=${autoplayPolicy}`)
  browser = new Browser(app.getPath('userData'), ['--disable-popup-blocking', ...switches])
  const all = browser.session()
  all.on('Target.targetDestroyed', ({ targetId }) => closed.get(targetId)?.())
  all.on('Target.targetCrashed', ({ targetId }) => crashed.get(targetId)?.())
  void all.send('Target.setDiscoverTargets', { discover: true })
  void answerRequests(all, frames)
  return browser
}

export class WebContents extends EventEmitter implements Omit<Fitting<RealContents>, 'mainFrame' | 'close'> {
  readonly mainFrame: Frame = { frameTreeNodeId: frames.size + 1, parent: null, contents: this }
  /** The next request of the main frame is the app's own, so the page is not asked about it. */
  isSentByApp = false
  private readonly page: Promise<Session>
  private mayOpen: (details: Electron.HandlerDetails) => { action: string } = () => ({ action: 'allow' })

  constructor(
    private readonly owner: BrowserWindow,
    private readonly preferences: Electron.WebPreferences,
  ) {
    super()
    this.page = this.open(openBrowser(preferences))
  }

  async load(address: string): Promise<void> {
    const page = await this.page
    await defaultSession.grantPermissions(browser?.session(), this, address)
    this.isSentByApp = true
    const { errorText } = await page.send('Page.navigate', { url: toPage(address) })
    if (!errorText) return
    this.emit('did-fail-load', {}, -2, errorText, address, true)
    throw new Error(`${errorText} (-2) loading '${address}'`)
  }

  reload(): void {
    this.isSentByApp = true
    void this.page.then((page) => page.send('Page.reload'))
  }

  send(channel: string, ...args: unknown[]): void {
    this.run(deliver('push', channel, args))
  }

  async executeJavaScript(expression: string, userGesture = false): Promise<unknown> {
    const page = await this.page
    const { result } = await page.send('Runtime.evaluate', { expression, userGesture, awaitPromise: true })
    return result.value
  }

  setWindowOpenHandler(handler: Parameters<RealContents['setWindowOpenHandler']>[0]): void {
    this.mayOpen = handler
  }

  setUserAgent(userAgent: string): void {
    void this.page.then((page) => page.send('Emulation.setUserAgentOverride', { userAgent }))
  }

  setAudioMuted(muted: boolean): void {
    note('setAudioMuted', muted)
  }

  startDrag(item: Electron.Item): void {
    note('startDrag', item.file)
  }

  async close(): Promise<void> {
    const { targetInfo } = await (await this.page).send('Target.getTargetInfo')
    await browser?.session().send('Target.closeTarget', { targetId: targetInfo.targetId })
  }

  private async open(opened: Browser): Promise<Session> {
    const all = opened.session()
    const { targetId } = await all.send('Target.createTarget', { url: 'about:blank' })
    const { sessionId } = await all.send('Target.attachToTarget', { targetId, flatten: true })
    const page = opened.session(sessionId)
    closed.set(targetId, () => this.owner.gone())
    crashed.set(targetId, () => {
      app.emit('render-process-gone', {}, this, { reason: 'crashed', exitCode: 5 })
    })
    frames.set(targetId, this.mainFrame)
    this.follow(opened, page)
    page.on('Page.domContentEventFired', () => this.emit('dom-ready', {}))
    page.on('Page.loadEventFired', () => this.emit('did-finish-load', {}))
    page.on('Page.windowOpen', ({ url }) => this.mayOpen({ url: fromPage(url) } as Electron.HandlerDetails))
    all.on('Target.targetCreated', ({ targetInfo }) => {
      // Nobody here lets a page open windows.
      if (targetInfo.openerId === targetId) void all.send('Target.closeTarget', { targetId: targetInfo.targetId })
    })
    page.on('Runtime.bindingCalled', ({ name, payload }) => name === BINDING && this.take(JSON.parse(payload)))
    const { preload = '', additionalArguments = [] } = this.preferences
    if (!isAbsolute(preload)) throw new Error('preload scripts must have absolute paths')
    await Promise.all([
      page.send('Runtime.enable'),
      page.send('Runtime.addBinding', { name: BINDING }),
      page.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      page.send('Page.addScriptToEvaluateOnNewDocument', {
        source: preloadScript(readFileSync(preload, 'utf8'), additionalArguments),
      }),
    ])
    return page
  }

  /** A frame of another site has a session of its own, and may hold frames in turn. */
  private follow(opened: Browser, session: Session): void {
    session.on('Page.frameAttached', ({ frameId, parentFrameId }) => {
      const parent = frames.get(parentFrameId) ?? null
      if (!frames.has(frameId)) frames.set(frameId, { frameTreeNodeId: frames.size + 1, parent, contents: this })
    })
    session.on('Target.attachedToTarget', ({ sessionId }) => this.follow(opened, opened.session(sessionId)))
    void session.send('Page.enable')
    const filter = [{ type: 'iframe' }]
    void session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter })
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {})
  }

  private take({ id, channel, args = [], navigates, opens, menu, captures }: Message): void {
    if (navigates) isPrevented(this, 'will-navigate', { url: navigates, isMainFrame: true })
    else if (opens) this.mayOpen({ url: fromPage(opens) } as Electron.HandlerDetails)
    else if (menu) this.emit('context-menu', {}, { ...menu, editFlags: {} })
    else if (captures) {
      const request = {
        ...captures,
        frame: this.mainFrame as object as WebFrameMain,
        securityOrigin: '',
        userGesture: true,
      }
      defaultSession.captures?.(request, (streams) => {
        if (streams && !streams.video) throw new TypeError('Video was requested, but no video stream was provided')
        this.run(deliverCapture(streams))
      })
    } else if (channel) {
      const event = { sender: this, senderFrame: this.mainFrame }
      if (id === undefined) ipcMain.emit(channel, event, ...args)
      else void ipcMain.answer(event, channel, args).then((outcome) => this.run(deliver('answer', id, outcome)))
    }
  }

  private run(expression: string): void {
    this.executeJavaScript(expression).catch(() => {})
  }
}

export class BrowserWindow extends EventEmitter implements Omit<Fitting<RealWindow>, 'webContents'> {
  static getAllWindows(): BrowserWindow[] {
    return [...app.windows].filter((window) => window instanceof BrowserWindow)
  }

  private readonly contents: WebContents
  private isGone = false

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super()
    app.requireReady('Cannot create BrowserWindow')
    this.contents = new WebContents(this, options.webPreferences ?? {})
    app.windows.add(this)
    note('BrowserWindow', options)
  }

  get webContents(): WebContents {
    this.requireAlive()
    return this.contents
  }

  loadURL(address: string): Promise<void> {
    return this.webContents.load(address)
  }

  isDestroyed(): boolean {
    return this.isGone
  }

  isFocused(): boolean {
    this.requireAlive()
    return true
  }

  /** Nobody can minimise what nobody sees. */
  isMinimized(): boolean {
    this.requireAlive()
    return false
  }

  show(): void {
    this.requireAlive()
    note('show')
    this.emit('show', {})
  }

  focus(): void {
    this.requireAlive()
    this.emit('focus', {})
  }

  setMenuBarVisibility(visible: boolean): void {
    this.requireAlive()
    note('setMenuBarVisibility', visible)
  }

  mayClose(): boolean {
    return !isPrevented(this, 'close')
  }

  destroy(): void {
    if (this.isGone) return
    this.gone()
    this.contents.close().catch(() => {})
  }

  gone(): void {
    if (this.isGone) return
    this.isGone = true
    this.emit('closed')
    app.windowClosed(this)
  }

  private requireAlive(): void {
    if (this.isGone) throw new TypeError('Object has been destroyed')
  }
}
