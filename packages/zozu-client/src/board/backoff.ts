import { retryDelay } from '@varlo/protocol/retryDelay'

const LONGEST_DELAY_MS = 5000

/** At most one retry is pending, and each waits twice as long as the one before. */
export class Backoff {
  #attempt = 0
  #timer?: NodeJS.Timeout

  constructor(
    private readonly firstDelayMs: number,
    private readonly signal: AbortSignal,
  ) {
    signal.addEventListener('abort', () => this.reset(), { once: true })
  }

  schedule(retry: () => void): void {
    if (this.#timer || this.signal.aborted) return
    const delayMs = retryDelay(this.#attempt++, this.firstDelayMs, LONGEST_DELAY_MS)
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      retry()
    }, delayMs)
  }

  reset(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#attempt = 0
  }
}
