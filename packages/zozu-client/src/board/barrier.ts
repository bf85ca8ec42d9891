/** The writes under way in one direction. Whoever waits for them reads an echo only after its bookkeeping. */
export class Barrier {
  readonly #writes = new Set<Promise<unknown>>()

  async hold<T>(write: () => Promise<T>): Promise<T> {
    const running = write()
    this.#writes.add(running)
    try {
      return await running
    } finally {
      this.#writes.delete(running)
    }
  }

  async wait(): Promise<void> {
    while (this.#writes.size > 0) await Promise.allSettled(this.#writes)
  }
}
