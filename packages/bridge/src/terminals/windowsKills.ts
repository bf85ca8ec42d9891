import type { IPty } from '@lydell/node-pty'
import { isRecord } from '@varlo/protocol/isRecord'
import { waitAtMost } from '../timing/waitAtMost'

const EXIT_REPORT_WAIT_MS = 2000

type Killable = Pick<IPty, 'kill' | 'onExit'>

/** The library's exit threads change its list of terminals without a lock, so starts keep clear of the exits we cause. */
export class WindowsKills {
  private readonly underWay = new Set<Promise<unknown>>()

  get isIdle(): boolean {
    return this.underWay.size === 0
  }

  async whenIdle(): Promise<void> {
    while (!this.isIdle) await Promise.all(this.underWay)
  }

  /** Must be called right after the spawn, so that no report of the exit is missed. */
  killerOf(pty: Killable): () => Promise<unknown> {
    const exited = exitReported(pty)
    let killing: Promise<unknown> | undefined
    return () => {
      killing ??= this.kill(pty, exited)
      return killing
    }
  }

  private kill(pty: Killable, exited: Promise<void>): Promise<unknown> {
    const killing: Promise<unknown> = waitAtMost(exited, EXIT_REPORT_WAIT_MS).then(() => this.underWay.delete(killing))
    this.underWay.add(killing)
    try {
      // Windows has no signals, and the library throws when it is given one.
      pty.kill()
    } catch {
      // Its console has gone already.
    }
    return killing
  }
}

/** The library hears of the exit from Windows a second or more before it raises its own event. */
export function exitReported(pty: Pick<IPty, 'onExit'>): Promise<void> {
  return new Promise((resolve) => {
    pty.onExit(() => resolve())
    const agent: unknown = Reflect.get(pty, '_agent')
    if (!isRecord(agent) || typeof agent._$onProcessExit !== 'function') return
    const tellLibrary = agent._$onProcessExit.bind(agent)
    agent._$onProcessExit = (exitCode: number) => {
      tellLibrary(exitCode)
      resolve()
    }
  })
}
