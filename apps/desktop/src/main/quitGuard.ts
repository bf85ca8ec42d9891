import type { LogFields } from '../shared/logRules'

const BOUND_MS = 2000
/** A computer that still runs by then was told to stay on. */
const SYSTEM_END_MS = 5 * 60_000

export interface QuitGuardOptions {
  window: { isOpen(): boolean; push(name: 'onAppQuitting'): void; destroy(): void }
  quit(): void
  log(message: string, fields?: LogFields): void
}

/** Holds the first quit, so that the window can leave its call and the others see the person go. */
export class QuitGuard {
  private phase: 'open' | 'asking' | 'closing' = 'open'
  private askedAt = 0
  private timer: NodeJS.Timeout | undefined
  private systemEndsAt = Number.NEGATIVE_INFINITY

  constructor(private readonly options: QuitGuardOptions) {}

  isQuitting(): boolean {
    return this.phase !== 'open'
  }

  /** Whether this quit goes ahead. */
  beforeQuit(): boolean {
    if (this.phase === 'closing') return true
    const isSystemEnding = Date.now() - this.systemEndsAt < SYSTEM_END_MS
    if (isSystemEnding) this.options.window.push('onAppQuitting')
    if (isSystemEnding || !this.options.window.isOpen()) {
      clearTimeout(this.timer)
      this.phase = 'closing'
      return true
    }
    if (this.phase === 'asking') this.close('quit again')
    else this.ask()
    return false
  }

  /** Whoever holds a quit now keeps a Mac from shutting down or logging out. */
  systemEnds(): void {
    this.systemEndsAt = Date.now()
  }

  ready(): void {
    if (this.phase === 'asking') this.close('the window is ready')
  }

  private ask(): void {
    this.phase = 'asking'
    this.askedAt = Date.now()
    this.options.log('asking the window to leave its call before quitting')
    this.options.window.push('onAppQuitting')
    this.timer = setTimeout(() => this.close("the window didn't answer in time"), BOUND_MS)
  }

  private close(why: string): void {
    clearTimeout(this.timer)
    this.phase = 'closing'
    this.options.log('closing the window and quitting', { why, waitedMs: Date.now() - this.askedAt })
    this.options.window.destroy()
    this.options.quit()
  }
}
