import type { WithoutSystemFields } from 'convex/server'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { nameKeyOf } from '../../lib/channelNames'
import { refuse } from '../functions/refuse'
import { MAX_TEAM_CHANNELS, teamChannels } from './access'
import { fittedName, requireChannelName } from './names'

/** A team channel under a name that is made to fit and to be free: "Q3/launch" becomes "Q3-launch", or "Q3-launch-2". */
export async function makeChannel(
  ctx: MutationCtx,
  teamId: Id<'teams'>,
  wanted: string,
  createdBy: Id<'members'>,
): Promise<Id<'channels'>> {
  await requireRoomForChannel(ctx, teamId)
  let name = fittedName(wanted)
  for (let number = 2; await findTeamChannel(ctx, teamId, name); number++) name = fittedName(wanted, `-${number}`)
  return insertChannel(ctx, { teamId, kind: 'channel', name, createdBy })
}

export async function requireRoomForChannel(ctx: QueryCtx, teamId: Id<'teams'>): Promise<void> {
  if ((await teamChannels(ctx, teamId)).length < MAX_TEAM_CHANNELS) return
  refuse('conflict', `This team has ${MAX_TEAM_CHANNELS} channels, which is as many as it can have.`)
}

/** Private channels block no name: a refusal would give them away. */
export async function requireFreeName(ctx: QueryCtx, teamId: Id<'teams'>, typed: string): Promise<string> {
  const name = requireChannelName(typed)
  const taken = await findTeamChannel(ctx, teamId, name)
  return taken ? refuse('conflict', `There's already a channel #${taken.name}.`) : name
}

export function findTeamChannel(ctx: QueryCtx, teamId: Id<'teams'>, name: string): Promise<Doc<'channels'> | null> {
  return ctx.db
    .query('channels')
    .withIndex('by_team_kind_nameKey', (q) =>
      q.eq('teamId', teamId).eq('kind', 'channel').eq('nameKey', nameKeyOf(name)),
    )
    .first()
}

export async function insertChannel(
  ctx: MutationCtx,
  fields: Omit<WithoutSystemFields<Doc<'channels'>>, 'nameKey'>,
  memberIds: Id<'members'>[] = [],
): Promise<Id<'channels'>> {
  const channelId = await ctx.db.insert('channels', { ...fields, nameKey: fields.name && nameKeyOf(fields.name) })
  await ctx.db.insert('channelHeads', { channelId, seq: 0, lastSeq: 0, lastAt: Date.now() })
  const usedAt = fields.kind === 'direct' ? Date.now() : undefined
  for (const memberId of new Set(memberIds)) await ctx.db.insert('channelMembers', { channelId, memberId, usedAt })
  return channelId
}
