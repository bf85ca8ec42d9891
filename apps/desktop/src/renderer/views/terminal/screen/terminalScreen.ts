import { FitAddon } from '@xterm/addon-fit'
import { ScreenClaims, sendLoop, TerminalInput } from '../../../lib/work/terminalInput'
import { createEmulator, emulatorTheme } from './emulator'
import { followOutput } from './followOutput'
import { KEYS_DESCRIPTION, takeScreenKey } from './screenKeys'
import { SizeSender } from './sizeSender'
import type { TerminalLink } from './terminalLink'

const LONGEST_HIDDEN_MS = 2000

/** An emulator in a box, tied to one terminal. It lives outside React, so that neither output nor keys redraw the view. */
export class TerminalScreen {
  private readonly life = new AbortController()
  private readonly emulator = createEmulator()
  private readonly input = new TerminalInput()
  private readonly claims: ScreenClaims
  private readonly size: SizeSender
  private readonly sendInput: () => Promise<void>
  private isKeyboardOn = false
  private isAnswering = false

  constructor(
    box: HTMLElement,
    private readonly link: TerminalLink,
    onTypingFailed: (error: unknown) => void,
  ) {
    const { emulator } = this
    const sizeToSend = () => (this.isKeyboardOn ? { cols: emulator.cols, rows: emulator.rows } : undefined)
    this.size = new SizeSender(sizeToSend, link.resize)
    // A lost claim is made again at the next focus.
    this.claims = new ScreenClaims(() => link.claimReplies().catch(() => {}))
    this.sendInput = sendLoop(this.input, link.send, onTypingFailed)
    emulator.open(box)
    emulator.textarea?.setAttribute('aria-description', KEYS_DESCRIPTION)
    this.keepFitted(box)
    this.listenToEmulator()
    this.showOutput(box)
  }

  setKeyboard(isOn: boolean): void {
    this.isKeyboardOn = isOn
    this.claims.driving(isOn, this.isAnswering)
    if (isOn) this.size.now()
    else this.size.forget()
  }

  setResponder(screenId: string | undefined): void {
    const wasAnswering = this.isAnswering
    this.isAnswering = screenId === this.link.screenId
    if (wasAnswering || !this.isAnswering) return
    const focused = document.hasFocus() && document.activeElement === this.emulator.textarea
    this.input.claimed({ focusReporting: this.emulator.modes.sendFocusMode, focused })
    void this.sendInput()
  }

  focus(): void {
    this.emulator.focus()
  }

  close(): void {
    this.life.abort()
    this.size.forget()
    this.emulator.dispose()
  }

  private keepFitted(box: HTMLElement): void {
    const fitting = new FitAddon()
    this.emulator.loadAddon(fitting)
    const place = () => box.clientWidth > 0 && box.clientHeight > 0 && fitting.fit()
    place()
    const boxWatcher = new ResizeObserver(place)
    boxWatcher.observe(box)
    const themeWatcher = new MutationObserver(() => {
      this.emulator.options.theme = emulatorTheme()
    })
    themeWatcher.observe(document.documentElement, { attributeFilter: ['data-theme'] })
    this.life.signal.addEventListener('abort', () => {
      boxWatcher.disconnect()
      themeWatcher.disconnect()
    })
  }

  private listenToEmulator(): void {
    const { emulator, input } = this
    emulator.attachCustomKeyEventHandler((event) => !takeScreenKey(event, this.isKeyboardOn))
    emulator.onResize(() => this.size.soon())
    emulator.onKey(({ key }) => input.key(key))
    emulator.parser.registerCsiHandler({ prefix: '?', final: 'h' }, () => {
      input.parsedModeSet()
      return false
    })
    emulator.onData((chunk) => {
      input.data(chunk, { driving: this.isKeyboardOn, answering: this.isAnswering })
      void this.sendInput()
    })
    for (const target of [emulator.textarea, window]) {
      target?.addEventListener('focus', () => this.claims.focused(this.isAnswering), { signal: this.life.signal })
    }
  }

  /** History is replayed out of sight, where the emulator draws less: that is faster, and nothing rushes by. */
  private showOutput(box: HTMLElement): void {
    const reveal = () => box.removeAttribute('data-replaying')
    box.setAttribute('data-replaying', '')
    const timer = setTimeout(reveal, LONGEST_HIDDEN_MS)
    const stop = followOutput(this.link, { write: (...block) => this.write(...block), onReplayed: reveal })
    this.life.signal.addEventListener('abort', () => {
      clearTimeout(timer)
      stop()
    })
  }

  private write(data: string, isHistory: boolean, onParsed: () => void): void {
    const parsed = this.input.wrote(isHistory)
    this.emulator.write(data, () => {
      parsed()
      onParsed()
    })
    this.size.now()
  }
}
