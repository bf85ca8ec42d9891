import { fitsLoosely } from '@varlo/protocol/shapes'
import { v } from 'convex/values'
import { teamArg, type ZozuClient } from '../client/zozuClient'
import { badResponse, ZozuApiError } from '../errors'
import { boundedWait, type Clock, realClock } from './clock'
import { askUntilReached } from './reaching'

const POLL_MS = 2000
const MAX_NAMED_RUNS = 50

const vChangesPage = v.object({ changes: v.array(v.any()), cursor: v.number(), more: v.boolean() })
const vNamedChangesPage = v.object({ changes: v.array(v.any()), cursor: v.string() })

interface RunWait<Cursor> {
  after?: Cursor
  teamId?: string
  waitMs?: number
  signal?: AbortSignal
}

interface ChangesPage<Cursor> {
  changes: unknown[]
  cursor: Cursor
  more: boolean
}

export interface RunChangesResult<Cursor> extends ChangesPage<Cursor> {
  stopped: 'changed' | 'timeout' | 'cancelled'
  waitedMs: number
}

/** Waits until a run changes state: one of those named, else one that the caller drives or started. */
export async function waitForRuns(
  client: ZozuClient,
  options: RunWait<number> & { runIds?: string[] } = {},
  clock = realClock,
): Promise<RunChangesResult<number>> {
  const { teamId, runIds, signal } = options
  const result = await pollRunChanges(options, clock, async (after) => {
    const page = await client.call('runs.changes', { ...teamArg(teamId), runIds, after }, signal)
    if (!fitsLoosely(vChangesPage, page) || !Number.isFinite(page.cursor)) {
      throw badResponse('The run checkpoint response had an unexpected shape.')
    }
    if (after !== undefined && (page.cursor < after || (page.more && page.cursor === after))) {
      throw badResponse('The run checkpoint moved backward or reported more pages without advancing.')
    }
    return page
  })
  return { ...result, cursor: result.cursor ?? 0 }
}

/** The same on the latest snapshots of named runs, whose cursor misses no change within a millisecond. */
export async function waitForNamedRuns(
  client: ZozuClient,
  options: RunWait<string> & { runIds: string[] },
  clock = realClock,
): Promise<RunChangesResult<string | null>> {
  const { teamId, runIds, signal } = options
  if (runIds.length === 0 || runIds.length > MAX_NAMED_RUNS || runIds.includes('')) {
    throw new ZozuApiError('invalid', 400, `Pass 1 to ${MAX_NAMED_RUNS} named run IDs.`)
  }
  return pollRunChanges(options, clock, async (after) => {
    const page = await client.call('runs.changesNamed', { ...teamArg(teamId), runIds, after }, signal)
    if (!fitsLoosely(vNamedChangesPage, page) || !page.cursor) {
      throw badResponse('The named run checkpoint response had an unexpected shape.')
    }
    return { ...page, more: false }
  })
}

async function pollRunChanges<Cursor>(
  { after, waitMs = 50_000, signal }: RunWait<Cursor>,
  clock: Clock,
  ask: (after?: Cursor) => Promise<ChangesPage<Cursor>>,
): Promise<RunChangesResult<Cursor | null>> {
  const startedAt = clock.now()
  const deadline = startedAt + boundedWait(waitMs)
  const timeLeftMs = () => Math.max(0, deadline - clock.now())
  let cursor = after
  const stop = (
    stopped: RunChangesResult<Cursor>['stopped'],
    { changes, more } = { changes: [] as unknown[], more: false },
  ) => ({
    changes,
    cursor: cursor ?? null,
    more,
    stopped,
    waitedMs: clock.now() - startedAt,
  })

  try {
    signal?.throwIfAborted()
    // Without a cursor the wait starts from now.
    cursor ??= (await ask()).cursor
    while (!signal?.aborted) {
      const page = await askUntilReached(() => ask(cursor), { deadline, clock, signal })
      cursor = page.cursor
      if (page.changes.length > 0) return stop('changed', page)
      if (timeLeftMs() === 0 && !signal?.aborted) return stop('timeout', page)
      if (!page.more) await clock.sleep(Math.min(POLL_MS, timeLeftMs()), signal)
    }
  } catch (error) {
    if (!signal?.aborted) throw error
  }
  return stop('cancelled')
}
