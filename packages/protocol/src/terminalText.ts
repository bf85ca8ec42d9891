import { TerminalLine } from './terminalLine'
import { lastOscTerminator, UNFINISHED, unitEnd } from './terminalUnits'

const ONE_CELL_CHARACTERS = /[\t -~\x80-\ud7ff\udc00-\uffff]+/y
const ERASE_IN_LINE = /^\x1b\[(\d*)(?:;[\d;]*)?K$/

/**
 * Raw terminal output as plain text: what carriage returns, backspaces and erase-in-line leave of each line. It is no
 * screen, so full-screen programs come out garbled. Pushing pieces gives the same text as pushing them joined.
 */
export class TerminalText {
  private finishedLines = ''
  private readonly line = new TerminalLine()
  private heldBack = ''
  private pushedLength = 0

  get consumed(): number {
    return this.pushedLength
  }

  /** A reader that stops resumes at `consumed - pendingLength`, and so gets the unfinished unit whole. */
  get pendingLength(): number {
    return this.heldBack.length
  }

  /** A cheap estimate of the size of `text()`. */
  get length(): number {
    return this.finishedLines.length + this.line.length
  }

  push(raw: string): void {
    const input = this.heldBack + raw
    const lastTerminator = lastOscTerminator(input)
    let start = 0
    while (start < input.length) {
      const end = this.takePlainRun(input, start) ?? this.takeUnit(input, start, lastTerminator)
      if (end === UNFINISHED) break
      start = end
    }
    this.heldBack = input.slice(start)
    this.pushedLength += raw.length
  }

  /** `partial` keeps the last line's trailing spaces, for a text that a later read continues. */
  text({ partial = false }: { partial?: boolean } = {}): string {
    const current = this.line.toString()
    return this.finishedLines + (partial ? current : current.trimEnd())
  }

  private takePlainRun(input: string, start: number): number | undefined {
    ONE_CELL_CHARACTERS.lastIndex = start
    if (!ONE_CELL_CHARACTERS.test(input)) return undefined
    this.line.write(input.slice(start, ONE_CELL_CHARACTERS.lastIndex))
    return ONE_CELL_CHARACTERS.lastIndex
  }

  private takeUnit(input: string, start: number, lastTerminator: number): number {
    const end = unitEnd(input, start, lastTerminator)
    if (end === UNFINISHED) return end
    const first = input.charAt(start)
    if (first === '\x1b') {
      if (input[end - 1] === 'K') this.erase(input.slice(start, end))
    } else if (first === '\n' || (first === '\r' && end - start === 2)) this.finishLine()
    else if (first === '\r') this.line.column = 0
    else if (first === '\b') this.line.column = Math.max(0, this.line.column - 1)
    else if (end - start === 2) this.line.writePair(input.slice(start, end))
    return end
  }

  private erase(sequence: string): void {
    const mode = Number(ERASE_IN_LINE.exec(sequence)?.[1])
    if (mode === 0) this.line.eraseToEnd()
    if (mode === 1) this.line.eraseToColumn()
    if (mode === 2) this.line.eraseAll()
  }

  private finishLine(): void {
    this.finishedLines += `${this.line.toString().trimEnd()}\n`
    this.line.eraseAll()
    this.line.column = 0
  }
}
