import { timingSafeEqual } from 'node:crypto'
import type { MachineLimits } from '@varlo/protocol'
import type { BridgePart } from '../sharing/part'
import type { BridgeTerminal } from './terminal'

// Within the two seconds that a closing bridge waits.
const CLOSE_GRACE_MS = 1500

/** Every terminal of the bridge. One that was ended is no longer listed, but is remembered until its program exits. */
export class Terminals implements BridgePart {
  private readonly listed = new Map<string, BridgeTerminal>()
  private readonly live = new Set<BridgeTerminal>()
  /** What a program started may outlive it. */
  private readonly stopping = new Set<BridgeTerminal>()
  private starting = 0

  /** How many terminals a close of the bridge would cut short. */
  get busyTerminals(): number {
    return this.starting + this.all().filter(({ inVud }) => inVud !== 'tab').length
  }

  get slotsInUse(): number {
    return this.all().filter(({ usesSlot }) => usesSlot).length
  }

  all(): BridgeTerminal[] {
    return [...this.listed.values()]
  }

  find(id: string): BridgeTerminal | undefined {
    return this.listed.get(id) ?? this.all().find(({ roomId }) => roomId === id)
  }

  /** The socket can't tell who is calling, so only the secret lets a program speak for a terminal's run. */
  proven(id: unknown, secret: unknown): BridgeTerminal | undefined {
    const terminal = typeof id === 'string' ? this.listed.get(id) : undefined
    if (!terminal?.isShared || typeof secret !== 'string') return undefined
    const [given, own] = [Buffer.from(secret), Buffer.from(terminal.secret)]
    return given.length === own.length && timingSafeEqual(given, own) ? terminal : undefined
  }

  /** Also those already ended whose program is not gone yet. */
  runningOn(profileId: string): BridgeTerminal[] {
    return [...this.live].filter((terminal) => terminal.profileId === profileId)
  }

  async counted<T>(start: () => Promise<T>): Promise<T> {
    this.starting++
    try {
      return await start()
    } finally {
      this.starting--
    }
  }

  add(terminal: BridgeTerminal): void {
    this.listed.set(terminal.id, terminal)
    this.live.add(terminal)
    void terminal.exited.then(() => {
      this.unlist(terminal)
      this.live.delete(terminal)
    })
  }

  link(localRef: string, roomId: string): void {
    const terminal = this.listed.get(localRef)
    if (terminal) terminal.roomId = roomId
  }

  end(terminal: BridgeTerminal, reason: 'stopped' | 'bridge_stopped' = 'stopped'): void {
    terminal.unshare({ reason })
    this.stopping.add(terminal)
    void terminal.stop().then(() => this.stopping.delete(terminal))
    this.unlist(terminal)
  }

  stopSharing(): void {
    for (const terminal of this.all()) {
      // What the person started at this computer is theirs, and goes on running.
      if (terminal.isPersonal) terminal.unshare({ reason: 'stopped' })
      else this.end(terminal)
    }
  }

  limitsChanged({ mostOpenAccess }: MachineLimits): void {
    for (const terminal of this.all()) terminal.lowerAccess(mostOpenAccess)
  }

  /** Settles when the programs have gone or were killed. */
  close(): Promise<unknown> {
    for (const terminal of this.live) this.end(terminal, 'bridge_stopped')
    return Promise.all([...this.stopping].map((terminal) => terminal.stop(CLOSE_GRACE_MS)))
  }

  private unlist(terminal: BridgeTerminal): void {
    if (this.listed.get(terminal.id) === terminal) this.listed.delete(terminal.id)
  }
}
