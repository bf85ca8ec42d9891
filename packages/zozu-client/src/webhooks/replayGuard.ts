import { isRecord } from '@varlo/protocol/isRecord'
import { nowInSeconds } from '@varlo/protocol/node/webhookSignatures'
import { Queue } from '@varlo/protocol/queue'

const MAX_ENTRIES = 1000
const MAX_AGE_SEC = 7 * 24 * 60 * 60

type Entry = [id: string, timestampSec: number]

export interface ReplayState {
  /** Ids that had to be forgotten are still refused by this, along with any older delivery that was never seen. */
  floorSec?: number
  recent: Entry[]
}

export type ReplayRefusal = 'busy' | 'duplicate' | 'too_old' | 'replayed_before_floor'

/** Remembers the deliveries that were accepted, so that neither a retry nor a recording is handled again. */
export class McpWebhookReplayGuard {
  state: ReplayState
  readonly #inFlight = new Set<string>()
  readonly #commits = new Queue()

  constructor(
    saved?: unknown,
    private readonly maxEntries = MAX_ENTRIES,
  ) {
    this.state = cloneReplayState(saved)
  }

  /** Nothing when the delivery may be handled. It is then in flight until it is committed or aborted. */
  begin(id: string, timestampSec: number, nowSec = nowInSeconds()): ReplayRefusal | undefined {
    if (this.#inFlight.has(id)) return 'busy'
    if (this.state.recent.some(([other]) => other === id)) return 'duplicate'
    if (timestampSec < nowSec - MAX_AGE_SEC) return 'too_old'
    if (timestampSec < (this.state.floorSec ?? 0)) return 'replayed_before_floor'
    this.#inFlight.add(id)
  }

  /** `save` finds the delivery in `state`. If it fails the record is undone, so that a retry is handled again. */
  commitWith(id: string, timestampSec: number, save?: () => unknown, nowSec = nowInSeconds()): Promise<void> {
    return this.#commits.run(async () => {
      const before = this.state
      const recent = [...before.recent, [id, timestampSec] as Entry].filter(([, at]) => at >= nowSec - MAX_AGE_SEC)
      this.state = withinCapacity({ floorSec: before.floorSec, recent }, this.maxEntries)
      try {
        await save?.()
      } catch (error) {
        this.state = before
        throw error
      } finally {
        this.abort(id)
      }
    })
  }

  abort(id: string): void {
    this.#inFlight.delete(id)
  }
}

/** Whatever doesn't fit is dropped. */
export function cloneReplayState(saved: unknown): ReplayState {
  const { floorSec, recent } = isRecord(saved) ? saved : ({} as Record<string, unknown>)
  return {
    floorSec: typeof floorSec === 'number' && Number.isFinite(floorSec) ? floorSec : undefined,
    recent: Array.isArray(recent) ? recent.filter(isReplayEntry).map(([id, at]) => [id, at]) : [],
  }
}

export function isReplayEntry(entry: unknown): entry is Entry {
  return Array.isArray(entry) && typeof entry[0] === 'string' && Number.isFinite(entry[1])
}

/** Whole seconds are forgotten, since the floor can't tell the deliveries of one apart; the newest second never. */
function withinCapacity(state: ReplayState, maxEntries: number): ReplayState {
  if (state.recent.length <= maxEntries) return state
  const times = state.recent.map(([, at]) => at).sort((a, b) => a - b)
  const lastDropped = times.slice(0, -maxEntries).findLast((at) => at !== times.at(-1))
  if (lastDropped === undefined) return state
  return {
    floorSec: Math.max(state.floorSec ?? 0, lastDropped + 1),
    recent: state.recent.filter(([, at]) => at > lastDropped),
  }
}
