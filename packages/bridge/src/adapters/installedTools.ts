import type { Outbox } from '../link/outbox'
import type { BridgePart } from '../sharing/part'

const LOOK_MS = 30_000

/** Tells the room when a tool is installed or removed while the bridge runs; the registration names the first ones. */
export class InstalledTools implements BridgePart {
  private known: string[] = []
  private poll: NodeJS.Timeout | undefined

  constructor(
    private readonly find: () => string[],
    private readonly outbox: Outbox,
  ) {}

  look(): string[] {
    this.known = this.find()
    return this.known
  }

  start(): void {
    this.poll = setInterval(() => {
      const before = this.known.join()
      const tools = this.look()
      if (tools.join() !== before) void this.outbox.emit({ type: 'tools_changed', tools })
    }, LOOK_MS).unref()
  }

  close(): void {
    clearInterval(this.poll)
  }
}
