/** A program that prints without line breaks must not grow one line without bound. */
export const MAX_LINE = 50_000

/** The line that a terminal is writing, and the column that it writes next. */
export class TerminalLine {
  column = 0
  private cells: string[] = []
  // Most lines are only ever added to, so their end stays one text (a cell a character) until it is overwritten.
  private tail = ''

  get length(): number {
    return this.cells.length + this.tail.length
  }

  toString(): string {
    return this.cells.length === 0 ? this.tail : this.cells.join('') + this.tail
  }

  /** Each of `characters` takes one cell. */
  write(characters: string): void {
    const fitting = characters.slice(0, MAX_LINE - this.column)
    if (fitting === '') return
    if (this.column < this.length) {
      this.splitTail()
      for (let index = 0; index < fitting.length; index++) this.cells[this.column++] = fitting.charAt(index)
      return
    }
    this.padToColumn()
    this.tail += fitting
    this.column += fitting.length
  }

  writePair(pair: string): void {
    if (this.column >= MAX_LINE) return
    this.padToColumn()
    this.splitTail()
    this.cells[this.column++] = pair
  }

  eraseToEnd(): void {
    if (this.column >= this.length) return
    this.tail = this.tail.slice(0, Math.max(0, this.column - this.cells.length))
    if (this.column < this.cells.length) this.cells.length = this.column
  }

  eraseToColumn(): void {
    this.splitTail()
    this.cells.fill(' ', 0, this.column + 1)
  }

  eraseAll(): void {
    if (this.cells.length > 0) this.cells = []
    this.tail = ''
  }

  private padToColumn(): void {
    if (this.column > this.length) this.tail += ' '.repeat(this.column - this.length)
  }

  private splitTail(): void {
    for (let index = 0; index < this.tail.length; index++) this.cells.push(this.tail.charAt(index))
    this.tail = ''
  }
}
