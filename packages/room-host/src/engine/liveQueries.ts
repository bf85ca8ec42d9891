import type { Call, FunctionError } from '../functions/call'
import type { WrittenKey } from '../store/store'
import type { IndexRange } from '../transaction/ranges'
import { Readers } from './readers'

/** One run of a query, good until something that it read is written. */
export interface QueryRun {
  /** JSON text, or the failure. */
  result: string | FunctionError
  journal: string | null
  reads: IndexRange[]
  hasReadIdentity: boolean
}

export type RunQuery = (call: Call, journal: string | null) => Promise<QueryRun>

export interface SharedRun extends QueryRun {
  key: string
  /** Called when the run is out of date. */
  holders: Set<() => void>
}

/** The runs that are still good. Whoever asks the same shares one, unless it read who was asking. */
export class LiveQueries {
  private readonly runs = new Map<string, SharedRun>()
  private readonly readers = new Readers<SharedRun>()

  constructor(private readonly runQuery: RunQuery) {}

  async hold(call: Call, journal: string | null, onStale: () => void): Promise<SharedRun> {
    // With the journal in the key, a new subscriber doesn't get a page that has grown for an old one.
    const anyonesKey = JSON.stringify([call.name, call.args, journal])
    const ownKey = anyonesKey + call.identity
    let run = this.runs.get(anyonesKey) ?? this.runs.get(ownKey)
    if (!run) {
      const fresh = await this.runQuery(call, journal)
      run = { ...fresh, key: fresh.hasReadIdentity ? ownKey : anyonesKey, holders: new Set() }
      this.runs.set(run.key, run)
      this.readers.add(run, run.reads)
    }
    run.holders.add(onStale)
    return run
  }

  release(run: SharedRun, onStale: () => void): void {
    if (run.holders.delete(onStale) && run.holders.size === 0) this.drop(run)
  }

  invalidate(written: WrittenKey[]): void {
    for (const key of written) for (const run of this.readers.of(key)) this.drop(run)
  }

  invalidateAll(): void {
    for (const run of this.runs.values()) this.drop(run)
  }

  private drop(run: SharedRun): void {
    this.runs.delete(run.key)
    this.readers.remove(run, run.reads)
    for (const onStale of run.holders) onStale()
    run.holders.clear()
  }
}
