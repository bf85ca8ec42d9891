import { createInterface } from 'node:readline'

/** What is typed, line by line. Lines typed during a turn wait until somebody asks for them. */
export class Lines {
  #waiting = []
  #isClosed = false
  #wake = () => {}

  constructor(input) {
    createInterface({ input })
      .on('line', (line) => this.#arrive(() => this.#waiting.push(line)))
      .on('close', () => this.#arrive(() => (this.#isClosed = true)))
  }

  /** The next line; nothing once the input has ended, or as soon as `isInterrupted` holds after a `nudge`. */
  async next(isInterrupted = () => false) {
    while (!isInterrupted()) {
      if (this.#waiting.length > 0 || this.#isClosed) return this.#waiting.shift()
      await new Promise((resolve) => (this.#wake = resolve))
    }
  }

  get typedAhead() {
    return this.#waiting[0]
  }

  get isTypedAhead() {
    return this.#waiting.length > 0 || this.#isClosed
  }

  nudge() {
    this.#wake()
  }

  #arrive(change) {
    change()
    this.nudge()
  }
}
