import { randomUUID } from 'node:crypto'
import { APP_ORIGIN, originOf } from '../../shared/origins'
import { isWebAddress } from '../launchRules'

const RETURN_WAIT_MS = 180_000
const ATTEMPT = 'attempt'

interface Desktop {
  openOutside(address: string): Promise<void>
  onReturn(): void
}

/**
 * Signing in through a provider happens in the person's own browser, which comes back by a link to the app's origin.
 * Any web page can open such a link, so only the one that the window's newest attempt waits for is taken, and once.
 */
export class SignInReturn {
  private attempt: string | undefined
  private waiting: { attempt: string; end(outcome: string | Error): void } | undefined

  constructor(private readonly desktop: Desktop) {}

  /** Begins an attempt. */
  returnAddress(): string {
    this.attempt = randomUUID()
    return `${APP_ORIGIN}/?${ATTEMPT}=${this.attempt}`
  }

  /** Resolves to the address by which the browser came back. */
  open(address: string): Promise<string> {
    const { attempt } = this
    if (!attempt || !isWebAddress(address)) return Promise.reject(new Error('Not allowed'))
    this.waiting?.end(new Error('Another sign-in has begun.'))
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => end(new Error('The sign-in took too long. Try again.')), RETURN_WAIT_MS).unref()
      const end = (outcome: string | Error) => {
        clearTimeout(timer)
        if (this.waiting?.end === end) this.waiting = undefined
        if (outcome instanceof Error) reject(outcome)
        else resolve(outcome)
      }
      this.waiting = { attempt, end }
      this.desktop.openOutside(address).catch((cause) => end(new Error("Your browser didn't open.", { cause })))
    })
  }

  /** Whether this was the awaited return. */
  take(address: string): boolean {
    if (!this.waiting || !URL.canParse(address) || originOf(address) !== APP_ORIGIN) return false
    if (new URL(address).searchParams.get(ATTEMPT) !== this.waiting.attempt) return false
    this.waiting.end(address)
    this.desktop.onReturn()
    return true
  }
}
