import { Lines } from './link/lines'
import type { BridgePart } from './sharing/part'

const STOPPED_FIRST = 'It was stopped before it started.'

/**
 * What waits for other programs, which may take a minute or never answer. Each kind stands in a line of its own, so the
 * room's next order never waits for it.
 */
export class SlowWork implements BridgePart {
  private readonly lines = new Lines()
  private readonly starts = new Map<string, AbortController>()

  constructor(private readonly onFailure: (error: unknown) => void) {}

  run(line: string, work: () => Promise<unknown> | undefined): void {
    this.lines.run(line, true, async () => void (await work())).catch(this.onFailure)
  }

  /** `signal` aborts when the start is no longer wanted. Its reason is the one to give the room. */
  begin(line: string, id: string, start: (signal: AbortSignal) => Promise<unknown>): void {
    const life = new AbortController()
    this.starts.set(id, life)
    this.run(line, () => start(life.signal).finally(() => this.starts.delete(id)))
  }

  isStarting(id: string): boolean {
    return this.starts.has(id)
  }

  cancel(id: string, reason = STOPPED_FIRST): void {
    this.starts.get(id)?.abort(reason)
  }

  settled(): Promise<void> {
    return this.lines.settled()
  }

  stopSharing(): void {
    for (const id of this.starts.keys()) this.cancel(id, 'sharing_stopped')
  }

  close(): Promise<void> {
    this.stopSharing()
    return this.settled()
  }
}
