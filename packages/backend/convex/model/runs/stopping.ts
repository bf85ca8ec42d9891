import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { findA2aRun } from '../a2a/records'
import { requestStop } from '../a2a/stopping'
import { logActivity } from '../activity/activity'
import { refuse } from '../functions/refuse'
import { stopJoined } from '../joined/ending'
import { getRow } from '../rows'
import { unshareSpace } from '../spaces/sharing'
import { stopTerminal } from '../terminals/ending'
import { stopThread } from '../threads/ending'
import { threadOf } from '../threads/threads'
import { endRun } from './lifecycle'
import { isKnownToTeam, mayStopRun } from './rights'
import { openViewer } from './viewer'

export async function stopRun(ctx: MutationCtx, member: Doc<'members'>, run: Doc<'runs'>): Promise<void> {
  if (run.endedAt !== undefined) return
  if (!(await mayStopRun(openViewer(ctx, member), run))) {
    refuse('forbidden', 'Only whoever started or controls this run, owns its task or machine, or an admin can stop it.')
  }
  if (await isKnownToTeam(ctx, run)) await logActivity(ctx, member, 'run.stopped', run._id)
  await stopWork(ctx, member, run)
}

export async function stopWork(ctx: MutationCtx, member: Doc<'members'>, run: Doc<'runs'>): Promise<void> {
  if (run.givenTo) {
    const a2aRun = await findA2aRun(ctx, run._id)
    return a2aRun ? requestStop(ctx, member, a2aRun) : endRun(ctx, run, 'stopped')
  }
  const thread = await threadOf(ctx, run)
  if (thread) return stopThread(ctx, thread)
  if (run.spaceId) return unshareSpace(ctx, await getRow(ctx, run.spaceId))
  if (!run.terminalId) return stopJoined(ctx, run, member)
  await stopTerminal(ctx, await getRow(ctx, run.terminalId))
}
