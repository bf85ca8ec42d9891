import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { personHeardBy, speakerOf } from '../runs/rights'
import { makeWayIfFull, noteDirectUse } from './directList'
import { requireLiveRun } from './directRuns'
import { insertChannel } from './making'
import { requireMembers } from './membership'

const MAX_SIZE = 10

/** The one direct message with exactly these members and runs. Each run brings its driver and who answers for it. */
export async function findOrMakeDirect(
  ctx: MutationCtx,
  caller: Doc<'members'>,
  wanted: { memberIds: Id<'members'>[]; runIds?: Id<'runs'>[] },
): Promise<Id<'channels'>> {
  const memberIds = new Set([caller._id, ...wanted.memberIds])
  const runIds = new Set(wanted.runIds)
  requireSize(memberIds.size + runIds.size)
  await requireMembers(ctx, caller, wanted.memberIds)
  const runs = await Promise.all([...runIds].map((runId) => requireLiveRun(ctx, caller, runId)))
  for (const run of runs) {
    if (run.voice) refuse('forbidden', `${run.label} speaks only in the team's channels. Write to it there.`)
    for (const memberId of [run.driver && speakerOf(run), await personHeardBy(ctx, run)])
      if (memberId) memberIds.add(memberId)
  }
  requireSize(memberIds.size + runIds.size)

  const { teamId } = caller
  const directKey = directKeyOf([...memberIds, ...runIds])
  const found = await findDirect(ctx, teamId, [...memberIds, ...runIds])
  if (found) {
    await noteDirectUse(ctx, found._id)
    return found._id
  }
  const named = runs.length > 0 ? runs.map(({ _id: runId, label }) => ({ runId, label })) : undefined
  const fields = { teamId, kind: 'direct', createdBy: caller._id, directKey, runs: named } as const
  const channelId = await insertChannel(ctx, fields, [...memberIds])
  for (const memberId of memberIds) await makeWayIfFull(ctx, memberId)
  return channelId
}

export function findDirect(ctx: QueryCtx, teamId: Id<'teams'>, ids: Id<'members' | 'runs'>[]) {
  return ctx.db
    .query('channels')
    .withIndex('by_team_directKey', (q) => q.eq('teamId', teamId).eq('directKey', directKeyOf(ids)))
    .first()
}

function directKeyOf(ids: string[]): string {
  return [...ids].sort().join(' ')
}

function requireSize(size: number): void {
  if (size < 2) refuse('invalid', 'Name at least one other member or a run.')
  if (size > MAX_SIZE) refuse('invalid', `A direct message holds up to ${MAX_SIZE} members and runs, including you.`)
}
