import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { runLeavesPairs } from '../pairs/leaving'
import { getRow } from '../rows'
import { endRun } from '../runs/lifecycle'
import { changesMany } from '../tasks/workChanged'
import { findBeat } from './beats'
import { findJoined, liveJoinsOf } from './joined'

/** The one way in which a joined run ends. From then on its token is refused with the sentence `why`. */
export async function endJoined(
  ctx: MutationCtx,
  joined: Doc<'joinedRuns'>,
  why: string,
  state: 'done' | 'stopped' = 'done',
): Promise<void> {
  if (joined.endedAt !== undefined) return
  await ctx.db.patch(joined._id, { endedAt: Date.now(), endedWhy: why })
  const beat = await findBeat(ctx, joined._id)
  if (beat) await ctx.db.delete(beat._id)
  await runLeavesPairs(ctx, joined.runId)
  await endRun(ctx, await getRow(ctx, joined.runId), state)
}

export async function stopJoined(ctx: MutationCtx, run: Doc<'runs'>, stopper: Doc<'members'>): Promise<void> {
  const joined = await findJoined(ctx, run._id)
  if (joined) await endJoined(ctx, joined, `${stopper.name} stopped this run.`, 'stopped')
}

/** Answers how many there were. */
export async function endJoinsOfSignIn(ctx: MutationCtx, signIn: Doc<'signIns'>): Promise<number> {
  const why = signIn.expiresAt <= Date.now() ? 'Its sign-in expired.' : 'Its sign-in was revoked.'
  changesMany(ctx)
  const joins = (await liveJoinsOf(ctx, signIn.personId)).filter(({ signInId }) => signInId === signIn._id)
  for (const joined of joins) await endJoined(ctx, joined, why)
  return joins.length
}

export async function endJoinsOfMember(ctx: MutationCtx, { personId, teamId, name }: Doc<'members'>): Promise<void> {
  changesMany(ctx)
  for (const joined of personId ? await liveJoinsOf(ctx, personId) : []) {
    const run = await getRow(ctx, joined.runId)
    if (run.teamId === teamId) await endJoined(ctx, joined, `${name} is no longer in this run's team.`)
  }
}
