import { Lines } from './link/lines'
import type { BridgePart } from './sharing/part'

const STOPPED_FIRST = 'It was stopped before it started.'

type Start = {
  life: AbortController
  /** Settles once the start and all that follows it are over, and never fails. */
  last: Promise<void>
}

/**
 * What waits for other programs, which may take a minute or never answer. Each kind stands in a line of its own, so the
 * room's next order never waits for it.
 */
export class SlowWork implements BridgePart {
  private readonly lines = new Lines()
  private readonly starts = new Map<string, Start>()

  constructor(private readonly onFailure: (error: unknown) => void) {}

  run(line: string, work: () => Promise<unknown> | undefined): Promise<void> {
    return this.lines.run(line, true, async () => void (await work())).catch(this.onFailure)
  }

  /** `signal` aborts when the start is no longer wanted. Its reason is the one to give the room. */
  begin(line: string, id: string, start: (signal: AbortSignal) => Promise<unknown>): void {
    const begun = { life: new AbortController(), last: Promise.resolve() }
    this.starts.set(id, begun)
    this.append(id, begun, () => this.run(line, () => start(begun.life.signal)))
  }

  /**
   * What is meant for something that still starts waits for its start, and keeps its order. `work` hears why the start was
   * given up, if it was. False when nothing of that id is starting.
   */
  follow(id: string, work: (whyGivenUp: string | undefined) => unknown): boolean {
    const start = this.starts.get(id)
    const { signal } = start?.life ?? {}
    if (start)
      this.append(id, start, async () => void (await work(signal?.aborted ? String(signal.reason) : undefined)))
    return start !== undefined
  }

  cancel(id: string, reason = STOPPED_FIRST): void {
    this.starts.get(id)?.life.abort(reason)
  }

  async settled(): Promise<void> {
    await Promise.all([...this.starts.values()].map(({ last }) => last))
    await this.lines.settled()
  }

  stopSharing(): void {
    for (const id of this.starts.keys()) this.cancel(id, 'sharing_stopped')
  }

  close(): Promise<void> {
    this.stopSharing()
    return this.settled()
  }

  private append(id: string, start: Start, work: () => Promise<void>): void {
    const last = start.last
      .then(work)
      .catch(this.onFailure)
      .then(() => {
        if (start.last === last && this.starts.get(id) === start) this.starts.delete(id)
      })
    start.last = last
  }
}
