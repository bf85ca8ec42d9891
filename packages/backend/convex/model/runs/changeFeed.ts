import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { distinctRows } from '../rows'
import { maySeeRun } from './rights'
import { lastChangeIn } from './runs'
import { showWholeRun, type WholeRun } from './showWholeRun'
import type { Viewer } from './viewer'

const PAGE_SIZE = 50
const NAMED_CURSOR = /^named:(\d+)$/

export interface RunChange extends WholeRun {
  label: string
  channelId?: Id<'channels'>
}

export async function changesAfter(
  ctx: QueryCtx,
  viewer: Viewer,
  { runIds, after }: { runIds?: Id<'runs'>[]; after?: number },
): Promise<{ changes: RunChange[]; cursor: number; more: boolean }> {
  const namedRuns = runIds && (await visibleRuns(ctx, viewer, runIds))
  if (after === undefined) return { changes: [], cursor: await lastChangeIn(ctx, viewer.member.teamId), more: false }
  const changed = changedSince(namedRuns ?? (await ownRunsAfter(ctx, viewer.member._id, after)), after)
  const page = changed.slice(0, PAGE_SIZE)
  const cursor = page.at(-1)?.stateChangedAt ?? after
  return { changes: await showChanges(ctx, viewer, page), cursor, more: changed.length > page.length }
}

export async function namedChangesAfter(
  ctx: QueryCtx,
  viewer: Viewer,
  { runIds, after }: { runIds: Id<'runs'>[]; after?: string },
): Promise<{ changes: RunChange[]; cursor: string }> {
  if (runIds.length === 0) refuse('invalid', 'Name at least one run.')
  const since = after === undefined ? undefined : readNamedCursor(after)
  const runs = await visibleRuns(ctx, viewer, runIds)
  const newest = Math.max(since ?? 0, ...runs.map((run) => run.stateChangedAt))
  return { changes: await showChanges(ctx, viewer, changedSince(runs, since ?? newest)), cursor: `named:${newest}` }
}

async function visibleRuns(ctx: QueryCtx, viewer: Viewer, runIds: Id<'runs'>[]): Promise<Doc<'runs'>[]> {
  if (runIds.length > PAGE_SIZE) refuse('invalid', `Name at most ${PAGE_SIZE} runs.`)
  const runs = await Promise.all(runIds.map((runId) => ctx.db.get(runId)))
  return runs.filter((run): run is Doc<'runs'> => run !== null && maySeeRun(viewer.member, run))
}

async function ownRunsAfter(ctx: QueryCtx, memberId: Id<'members'>, after: number): Promise<Doc<'runs'>[]> {
  const driven = await ctx.db
    .query('runs')
    .withIndex('by_driver_changed', (q) => q.eq('driver', memberId).gt('stateChangedAt', after))
    .take(PAGE_SIZE + 1)
  const started = await ctx.db
    .query('runs')
    .withIndex('by_starter_changed', (q) => q.eq('startedBy', memberId).gt('stateChangedAt', after))
    .take(PAGE_SIZE + 1)
  const given = await ctx.db
    .query('runs')
    .withIndex('by_given_changed', (q) => q.eq('givenTo', memberId).gt('stateChangedAt', after))
    .take(PAGE_SIZE + 1)
  return [...driven, ...started, ...given]
}

/** Each run once, oldest change first. */
function changedSince(runs: Doc<'runs'>[], since: number): Doc<'runs'>[] {
  const changed = distinctRows(runs).filter((run) => run.stateChangedAt > since)
  return changed.sort((a, b) => a.stateChangedAt - b.stateChangedAt)
}

async function showChanges(ctx: QueryCtx, viewer: Viewer, runs: Doc<'runs'>[]): Promise<RunChange[]> {
  const changes: RunChange[] = []
  for (const run of runs) {
    const shown = await showWholeRun(ctx, viewer, run)
    if (shown) changes.push({ ...shown, label: run.label, channelId: shown.private ? undefined : run.place?.channelId })
  }
  return changes
}

function readNamedCursor(cursor: string): number {
  const digits = NAMED_CURSOR.exec(cursor)?.[1]
  return digits ? Number(digits) : refuse('invalid', 'Pass after as the cursor of an earlier answer, or leave it out.')
}
