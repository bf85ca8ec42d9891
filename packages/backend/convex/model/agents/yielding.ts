import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { getRow } from '../rows'
import { goingRunsIn } from '../runs/runs'
import { spaceSurface } from '../spaces/surface'
import { leaveSurface } from '../surfaces/leaving'
import type { Surface } from '../surfaces/surface'
import { terminalSurface } from '../terminals/surface'
import { threadSurface } from '../threads/surface'
import { threadOf } from '../threads/threads'

/** Whatever an agent controls with a scope that it has lost goes on without it. */
export async function giveUpControlOf(
  ctx: MutationCtx,
  agent: Doc<'members'>,
  scope: 'terminals.drive' | 'spaces.drive',
): Promise<void> {
  for (const run of await goingRunsIn(ctx, agent.teamId)) {
    if (run.driver !== agent._id || (scope === 'spaces.drive') !== (run.spaceId !== undefined)) continue
    const surface = await surfaceOf(ctx, run)
    if (surface) await leaveSurface(ctx, agent, surface)
  }
}

async function surfaceOf(ctx: QueryCtx, run: Doc<'runs'>): Promise<Surface | null> {
  if (run.spaceId) return spaceSurface(await getRow(ctx, run.spaceId))
  if (run.terminalId) return terminalSurface(await getRow(ctx, run.terminalId))
  const thread = await threadOf(ctx, run)
  return thread && threadSurface(thread)
}
