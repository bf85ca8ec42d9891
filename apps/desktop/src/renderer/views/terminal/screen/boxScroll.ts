import type { Terminal } from '@xterm/xterm'

const MARGIN_CELLS = { x: 4, y: 1 }
const KEY_STEP_PX = 48
const ARROWS: Partial<Record<string, [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

/** Moves a screen that is larger than its box. */
export class BoxScroll {
  private followed: string | undefined
  private frame: number | undefined

  constructor(
    private readonly box: HTMLElement,
    private readonly emulator: Terminal,
    life: AbortSignal,
  ) {
    // The emulator would keep the wheel to itself, for its scrollback or as keys.
    const onWheel = (event: WheelEvent) => this.canMove(event) && event.stopPropagation()
    box.addEventListener('wheel', onWheel, { capture: true, passive: true, signal: life })
    life.addEventListener('abort', () => cancelAnimationFrame(this.frame ?? 0))
  }

  /** Only after the cursor has moved, so that whoever has scrolled elsewhere isn't pulled back by each redraw. */
  followCursor({ anew = false } = {}): void {
    if (anew) this.followed = undefined
    this.frame ??= requestAnimationFrame(() => {
      this.frame = undefined
      this.showCursor()
    })
  }

  /** True for an arrow key. */
  takeKey({ key, type }: KeyboardEvent): boolean {
    const [x, y] = ARROWS[key] ?? [0, 0]
    if (type === 'keydown') this.box.scrollBy(x * KEY_STEP_PX, y * KEY_STEP_PX)
    return key in ARROWS
  }

  private showCursor(): void {
    const { box, emulator } = this
    const { cursorX, cursorY } = emulator.buffer.active
    const screen = box.querySelector('.xterm-screen')
    if (!screen || this.followed === `${cursorX} ${cursorY}`) return
    this.followed = `${cursorX} ${cursorY}`
    const [width, height] = [screen.clientWidth / emulator.cols, screen.clientHeight / emulator.rows]
    // A line is read from its start, so the box goes back to the left as soon as the cursor allows.
    const left = (cursorX + 1 + MARGIN_CELLS.x) * width - box.clientWidth
    const leastTop = (cursorY + 1 + MARGIN_CELLS.y) * height - box.clientHeight
    box.scrollTo(left, Math.max(leastTop, Math.min(box.scrollTop, (cursorY - MARGIN_CELLS.y) * height)))
  }

  private canMove({ deltaX, deltaY, shiftKey }: WheelEvent): boolean {
    const { scrollTop, scrollHeight, clientHeight, scrollWidth, clientWidth } = this.box
    if (shiftKey || Math.abs(deltaX) > Math.abs(deltaY)) return scrollWidth > clientWidth
    const { viewportY, baseY } = this.emulator.buffer.active
    return deltaY < 0 ? scrollTop > 0 : viewportY === baseY && scrollTop + clientHeight < scrollHeight - 1
  }
}
