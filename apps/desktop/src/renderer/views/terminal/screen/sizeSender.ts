import { isSameSize, type TerminalSize } from '@varlo/protocol/terminalSize'

export const RESIZE_DEBOUNCE_MS = 200

/** Keeps the program's terminal as large as the driver's screen. */
export class SizeSender {
  private lastSent: TerminalSize | undefined
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    /** Nothing while this screen has no say in the size. */
    private readonly size: () => TerminalSize | undefined,
    private readonly send: (size: TerminalSize) => Promise<unknown>,
  ) {}

  now(): void {
    clearTimeout(this.timer)
    const size = this.size()
    if (!size || size.cols < 1 || size.rows < 1) return
    if (isSameSize(size, this.lastSent)) return
    this.lastSent = size
    this.send(size).catch(() => {
      this.lastSent = undefined
    })
  }

  soon(): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => this.now(), RESIZE_DEBOUNCE_MS)
  }

  /** The next driver sets a size of their own, so this one has to be sent again afterwards. */
  forget(): void {
    clearTimeout(this.timer)
    this.lastSent = undefined
  }
}
