import { messageOf } from '@varlo/protocol/messageOf'
import { BoardError } from './sides/board'

const BOARD = 'the board'

/** Tells of what is tried again until it works: each failure once, whatever it meets, and not at every try. */
export class Troubles {
  readonly #present = new Map<string, string>()

  constructor(
    private readonly report: (error: unknown) => void,
    private readonly note: (text: string) => void,
  ) {}

  /** Nobody needs to hear then of all that waits for the board. */
  get isBoardDown(): boolean {
    return this.#present.has(BOARD)
  }

  boardFailed(error: unknown): void {
    this.#notice(BOARD, error)
  }

  boardAnswered(): void {
    if (this.#present.delete(BOARD)) this.note('Vercel Board answers again.')
  }

  failed(what: string, error: unknown): void {
    if (!(this.isBoardDown && error instanceof BoardError)) this.#notice(what, error)
  }

  succeeded(what: string): void {
    this.#present.delete(what)
  }

  #notice(what: string, error: unknown): void {
    const gist = error instanceof BoardError ? error.gist : messageOf(error)
    const isKnown = (what === BOARD && this.isBoardDown) || [...this.#present.values()].includes(gist)
    this.#present.set(what, gist)
    if (!isKnown) this.report(error)
  }
}
