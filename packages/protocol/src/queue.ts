/** Runs tasks one at a time, in the order given. A failure reaches only its own caller. */
export class Queue {
  private last: Promise<unknown> = Promise.resolve()

  run<T>(task: () => T | Promise<T>): Promise<T> {
    const result = this.last.then(task)
    this.last = result.catch(() => {})
    return result
  }

  /** Settles when all that is queued now is over. */
  settled(): Promise<unknown> {
    return this.last
  }
}
