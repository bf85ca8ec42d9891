import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'

export const MAX_MEMBERS = 1_000
export const MAX_TEAMS = 100

/** Members are never deleted, so an id that a row holds always finds one, though they may have left. */
export function getMember(ctx: QueryCtx, memberId: Id<'members'>): Promise<Doc<'members'>> {
  return getRow(ctx, memberId)
}

/** A present member of the caller's team, for an id that came from outside. */
export async function requireMember(
  ctx: QueryCtx,
  caller: Doc<'members'>,
  memberId: Id<'members'>,
): Promise<Doc<'members'>> {
  const member = await ctx.db.get(memberId)
  if (member?.teamId === caller.teamId && member.removedAt === undefined) return member
  return refuse('not_found', "There's no such member in this team.")
}

export async function findMember(ctx: QueryCtx, teamId: Id<'teams'>, personId: Id<'people'>) {
  const member = await findMemberRow(ctx, teamId, personId)
  return member?.removedAt === undefined ? member : null
}

/** Also the row of a person who was removed. */
export function findMemberRow(ctx: QueryCtx, teamId: Id<'teams'>, personId: Id<'people'>) {
  return ctx.db
    .query('members')
    .withIndex('by_team_person', (q) => q.eq('teamId', teamId).eq('personId', personId))
    .first()
}

export function membersOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'members'>[]> {
  return ctx.db
    .query('members')
    .withIndex('by_team_removedAt', (q) => q.eq('teamId', teamId).eq('removedAt', undefined))
    .take(MAX_MEMBERS)
}

/** Who left the team last. A machine's voice was never in it. */
export async function formerMembersOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'members'>[]> {
  const left = await ctx.db
    .query('members')
    .withIndex('by_team_removedAt', (q) => q.eq('teamId', teamId).gt('removedAt', undefined))
    .order('desc')
    .take(MAX_MEMBERS)
  return left.filter(({ machineId }) => machineId === undefined)
}

export function agentMembersOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'members'>[]> {
  return ctx.db
    .query('members')
    .withIndex('by_team_kind', (q) => q.eq('teamId', teamId).eq('kind', 'agent').eq('removedAt', undefined))
    .take(MAX_MEMBERS)
}

export function membershipsOf(ctx: QueryCtx, personId: Id<'people'>): Promise<Doc<'members'>[]> {
  return ctx.db
    .query('members')
    .withIndex('by_person_removedAt', (q) => q.eq('personId', personId).eq('removedAt', undefined))
    .take(MAX_TEAMS)
}

export function agentsAddedBy(ctx: QueryCtx, memberId: Id<'members'>): Promise<Doc<'members'>[]> {
  return ctx.db
    .query('members')
    .withIndex('by_addedBy_removedAt', (q) => q.eq('addedBy', memberId).eq('removedAt', undefined))
    .take(MAX_MEMBERS)
}

export function hasLeft({ removedAt, machineId }: Doc<'members'>): boolean {
  return removedAt !== undefined && machineId === undefined
}

/** Who answers for what a member does: the person who added an agent, else the member. */
export async function accountableFor(ctx: QueryCtx, member: Doc<'members'>): Promise<Doc<'members'>> {
  return member.addedBy ? getMember(ctx, member.addedBy) : member
}

export async function isAdmin(ctx: QueryCtx, member: Doc<'members'>): Promise<boolean> {
  return member.role === 'admin' && (await accountableFor(ctx, member)).role === 'admin'
}

export function showMember(member: Doc<'members'>, team: Doc<'members'>[]) {
  const { _id: memberId, name, kind, role, status, avatarUrl, agentId, character } = member
  const adder = member.addedBy && team.find((other) => other._id === member.addedBy)
  return {
    memberId,
    name,
    kind,
    role,
    status,
    avatarUrl,
    agentId,
    character,
    addedBy: adder && { memberId: adder._id, name: adder.name },
    reach: kind === 'agent' ? (member.reach ?? null) : undefined,
  }
}
