import { isRecord } from '@varlo/protocol/isRecord'
import type { AppEvent, MediaRules, PageCall, RequestFilter, ShellWindow, WindowOptions } from '../desktopShell'
import { outcomeOf, readCall } from '../surfaces'
import { realAddress } from './addresses'
import { answerRequests, answerWith } from './answerRequests'
import { type BrowserLaunch, type BrowserProcess, startBrowser } from './browserProcess'
import type { DevToolsPipe } from './devToolsPipe'
import { deliveryScript, firstScript, PAGE_BINDING } from './firstScript'
import { grantPermissions } from './grantPermissions'
import { PageSession } from './pageSession'
import { type Answerer, readAhead } from './readAhead'
import { SHELL_BINDING, SHELL_WORLD, SHELL_WORLD_SCRIPT, type ShellWorldEvent } from './shellWorld'

/** What a window needs of its shell. */
export interface WindowHost {
  respond(address: URL): Promise<Response>
  answer(call: PageCall): Promise<unknown>
  takeNote(call: PageCall): void
  media: MediaRules | undefined
  filter: RequestFilter
  onAppEvent(event: AppEvent): void
  onShellWorldEvent(event: ShellWorldEvent): void
}

/** One browser process with one page; they end together. */
export class ChromiumWindow implements ShellWindow {
  readonly dragFile = undefined
  /** Settles when the browser's process is gone. */
  readonly ended: Promise<void>
  browser: BrowserProcess | undefined
  private page: PageSession | undefined
  private readonly options: WindowOptions
  private readonly home: string
  private readonly answerRequest: Answerer
  private isGone = false
  private isFocused = false

  constructor(
    launch: BrowserLaunch,
    private readonly host: WindowHost,
  ) {
    this.options = launch.window
    this.home = new URL(realAddress(launch.window.address)).origin
    this.ended = this.live(launch)
    this.answerRequest = readAhead(launch.window.address, async (address) =>
      answerWith(await host.respond(new URL(address)), address),
    )
  }

  isDestroyed(): boolean {
    return this.isGone
  }

  hasFocus(): boolean {
    return this.isFocused
  }

  bringForward(): void {
    this.restoreAndFocus().catch(() => {})
  }

  push(channel: string, carried: unknown[]): void {
    this.page?.run(this.page.world(), deliveryScript({ channel, carried })).catch(() => {})
  }

  reload(): void {
    this.page?.send('Page.reload').catch(() => {})
  }

  destroy(): void {
    this.isGone = true
    void this.browser?.close()
  }

  async runInShellWorld(script: string, options?: { userGesture: boolean }): Promise<unknown> {
    if (!this.page) throw new Error("The window isn't open.")
    return this.page.run(this.page.world(SHELL_WORLD), script, options)
  }

  private async live(launch: BrowserLaunch): Promise<void> {
    try {
      this.browser = await startBrowser(launch)
      void this.browser.ended.then(() => this.destroy())
      if (this.isGone) this.destroy()
      else await this.load(this.browser.pipe)
    } catch (error) {
      if (!this.isGone) this.options.onFailure(error instanceof Error ? error : new Error(String(error)))
      this.destroy()
    }
    await this.browser?.ended
  }

  private async load(pipe: DevToolsPipe): Promise<void> {
    const targetId = await this.keepOnePage(pipe)
    const { sessionId } = await pipe.send('Target.attachToTarget', { targetId, flatten: true })
    const page = new PageSession(pipe, targetId, sessionId, this.home)
    this.page = page
    this.listen(pipe, page)

    const { onLeave, onEvent, address } = this.options
    const setUp = this.setUp(pipe, page)
    // The page is asked for meanwhile, and given once all of that is in place.
    const answer: Answerer = (asked) => setUp.then(() => this.answerRequest(asked))
    const rules = { topFrameId: targetId, home: this.home, answer, filter: this.host.filter, onLeave }
    const opening = answerRequests(pipe, rules).then(() => page.send('Page.navigate', { url: realAddress(address) }))
    const [{ errorText }] = await Promise.all([opening, setUp])
    if (errorText) onEvent({ name: 'load failed', code: errorText })
  }

  private async setUp(pipe: DevToolsPipe, page: PageSession): Promise<void> {
    const { surfaces, userAgent } = this.options
    await Promise.all([
      grantPermissions(pipe, this.home, this.host.media),
      page.send('Emulation.setUserAgentOverride', { userAgent: `${this.browser?.userAgent} ${userAgent}` }),
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      // Else each error that a script makes, thrown or not, costs the page another reading of that script's whole source.
      page.send('Runtime.setMaxCallStackSizeToCapture', { size: 0 }),
      page.send('Runtime.addBinding', { name: PAGE_BINDING }),
      page.send('Runtime.addBinding', { name: SHELL_BINDING, executionContextName: SHELL_WORLD }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: firstScript(this.home, surfaces) }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: SHELL_WORLD_SCRIPT, worldName: SHELL_WORLD }),
    ])
  }

  /** Keys such as Ctrl+N open ordinary browser windows, which we close again. */
  private keepOnePage(pipe: DevToolsPipe): Promise<string> {
    return new Promise((resolve, reject) => {
      let ownId: string | undefined
      pipe.on('Target.targetCreated', ({ targetInfo: { type, targetId } }) => {
        if (type !== 'page') return
        ownId ??= targetId
        if (targetId === ownId) resolve(targetId)
        else pipe.tell('Target.closeTarget', { targetId })
      })
      pipe.on('Target.targetDestroyed', ({ targetId }) => targetId === ownId && this.destroy())
      pipe.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
        if (targetId === ownId) this.host.onAppEvent({ name: 'page-gone', reason: status, exitCode: errorCode })
      })
      void this.browser?.ended.then(() => reject(new Error('The browser has ended.')))
      pipe.send('Target.setDiscoverTargets', { discover: true }).catch(reject)
    })
  }

  private listen(pipe: DevToolsPipe, page: PageSession): void {
    pipe.on('Page.loadEventFired', () => {
      if (!page.world()) return
      // The app rings and chimes before anyone has pressed anything. Frames stay silent until someone presses them.
      page.run(page.world(), '0', { userGesture: true }).catch(() => {})
      this.options.onEvent({ name: 'loaded' })
    })
    pipe.on('Page.windowOpen', ({ url }) => this.options.onLeave(url))
    pipe.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      const isFrom = (world?: string) => page.world(world)?.id === executionContextId
      if (name === SHELL_BINDING && isFrom(SHELL_WORLD)) this.host.onShellWorldEvent(JSON.parse(payload))
      if (name === PAGE_BINDING && isFrom()) this.takeMessage(page, JSON.parse(payload))
    })
  }

  private takeMessage(page: PageSession, message: unknown): void {
    if (!isRecord(message)) return
    const { id, hasFocus, isHidden, leave } = message
    if ((hasFocus === true) !== this.isFocused) {
      this.isFocused = !this.isFocused
      this.options.onEvent({ name: this.isFocused ? 'focus' : 'blur' })
    }
    if (typeof isHidden === 'boolean') this.options.onEvent({ name: isHidden ? 'hide' : 'show' })
    if (typeof leave === 'string') this.options.onLeave(leave)

    const call = readCall(message)
    if (call && typeof id === 'number') void this.answer(page, id, { ...call, fromAppWindow: true })
    else if (call) this.host.takeNote({ ...call, fromAppWindow: true })
  }

  private async answer(page: PageSession, id: number, call: PageCall): Promise<void> {
    const world = page.world()
    const outcome = await outcomeOf(() => this.host.answer(call))
    await page.run(world, deliveryScript({ id, outcome })).catch(() => {})
  }

  private async restoreAndFocus(): Promise<void> {
    if (!this.page) return
    const { windowId, bounds } = await this.page.send('Browser.getWindowForTarget')
    if (bounds.windowState === 'minimized') {
      await this.page.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    }
    await this.page.send('Page.bringToFront')
  }
}
