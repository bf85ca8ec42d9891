import { rowsBetween } from './rowsOnScreen'

export const AT_END_PX = 80

/** A row in the middle, just in sight, or that many pixels under the list's top. */
interface Aim {
  /** Without one, the start of the list. */
  id?: string
  at: 'middle' | 'nearest' | number
}

/** A row, and where it stood in the window. */
export interface Foothold {
  row: Element
  bottom: number
}

/** Where a list is scrolled to. It stays there while rows come, go and grow, or else keeps to the list's end. */
export class ListPlace {
  element: HTMLElement | null = null
  /** The element that holds the blocks of rows. */
  rows: HTMLElement | null = null
  isAtEnd = true
  /** Set by the list, which must draw what a move has brought into sight. */
  onMoved = () => {}
  private aim: Aim | undefined
  private knownTop = 0
  private gapToEnd = 0

  get pixelsBelow(): number {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = this.element ?? {}
    return scrollHeight - scrollTop - clientHeight
  }

  rowOf(id: string): Element | null {
    return this.rows?.querySelector(`[data-row="${id}"]`) ?? null
  }

  toStart(): void {
    this.aim = { at: 0 }
    this.keep()
    this.onMoved()
  }

  toEnd(): void {
    this.aim = undefined
    this.noteGapToEnd(0)
    this.keep()
    this.onMoved()
  }

  toRow(id: string, at: Aim['at']): void {
    this.aim = { id, at }
    this.keep()
    this.onMoved()
  }

  /** The rows around an aim get their true heights as they are drawn, so it holds until the list has come to rest. */
  arrive(): void {
    this.aim = undefined
  }

  /** Only a move of the reader's takes the list off its end, never content that has grown. */
  noticeScroll(): void {
    if (this.element && this.element.scrollTop !== this.knownTop) this.measure()
  }

  /** Call before the rows change, and hand the answer to `keep` after it. */
  findFoothold(): Foothold | undefined {
    this.noticeScroll()
    if (!this.element || !this.rows || this.isAtEnd) return undefined
    const { top, bottom } = this.element.getBoundingClientRect()
    const inSight = rowsBetween(this.rows, top, bottom)
    const row = inSight.find((candidate) => candidate.firstChild) ?? inSight[0]
    // The lower edge, since a row's head comes and goes with the row before it.
    return row && { row, bottom: row.getBoundingClientRect().bottom }
  }

  keep(foothold?: Foothold): void {
    const list = this.element
    if (!list) return
    if (this.aim) {
      this.scrollTo(list.scrollTop + this.distanceTo(this.aim, list.getBoundingClientRect()))
      this.measure()
    } else if (this.isAtEnd) {
      // With the gap, so that a reader who is just setting off upwards isn't pulled back.
      this.scrollTo(list.scrollHeight - list.clientHeight - this.gapToEnd)
    } else if (foothold?.row.isConnected) {
      this.scrollTo(list.scrollTop + foothold.row.getBoundingClientRect().bottom - foothold.bottom)
    }
  }

  private distanceTo({ id, at }: Aim, view: DOMRect): number {
    const row = (id ? this.rowOf(id) : this.element?.firstElementChild)?.getBoundingClientRect()
    if (!row) return 0
    const fromTop = row.top - view.top
    if (at === 'middle') return fromTop - Math.max(0, view.height - row.height) / 2
    if (at === 'nearest') return Math.min(fromTop, Math.max(0, row.bottom - view.bottom))
    return fromTop - at
  }

  private scrollTo(top: number): void {
    if (!this.element) return
    // Mostly the browser has kept the place already, and setting it again would cut a smooth scroll short.
    if (Math.abs(this.element.scrollTop - top) >= 1) this.element.scrollTop = top
    this.knownTop = this.element.scrollTop
  }

  private measure(): void {
    this.knownTop = this.element?.scrollTop ?? 0
    this.noteGapToEnd(this.pixelsBelow)
  }

  private noteGapToEnd(gap: number): void {
    this.gapToEnd = gap
    this.isAtEnd = gap < AT_END_PX
    // The browser keeps the top row in place when lines wrap anew, which would pass for a move of the reader's.
    if (this.element) this.element.style.overflowAnchor = this.isAtEnd ? 'none' : ''
  }
}
