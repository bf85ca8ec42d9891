import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { type A2aRunRecord, showA2aRun, withheldA2aRun } from '../a2a/showA2aRun'
import { type GivenRun, showGivenRun } from './given'
import { type Run, showRun } from './showRun'
import type { Viewer } from './viewer'

/** With what was said to an outside agent, and by it. That ticks, so lists do without. */
export interface WholeRun extends Run {
  a2a?: A2aRunRecord
  given?: GivenRun
}

export async function showWholeRun(ctx: QueryCtx, viewer: Viewer, run: Doc<'runs'>): Promise<WholeRun | null> {
  const shown = await showRun(viewer, run)
  if (!shown) return null
  const { a2a, given, ...rest } = shown
  if (shown.private)
    return { ...rest, a2a: a2a && withheldA2aRun(a2a.agent), given: given && { ...given, messages: [] } }
  return {
    ...rest,
    a2a: a2a && (await showA2aRun(ctx, viewer, run, a2a.agent)),
    given: given && (await showGivenRun(ctx, viewer, run._id, given.agent)),
  }
}

export async function showWholeRuns(ctx: QueryCtx, viewer: Viewer, runs: Doc<'runs'>[]): Promise<WholeRun[]> {
  const shown = await Promise.all(runs.map((run) => showWholeRun(ctx, viewer, run)))
  return shown.filter((run) => run !== null)
}
