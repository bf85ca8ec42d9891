import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { logActivity } from '../activity/activity'
import { startReading } from '../channels/readStates'
import { refuse } from '../functions/refuse'
import { findMemberRow, getMember, MAX_MEMBERS, MAX_TEAMS, membershipsOf, membersOf } from './members'
import { claimName } from './names'
import type { Character, Role } from './tables'

/** An agent's `agentId` follows once its own row, which names the member, exists. */
type Newcomer = { person: Doc<'people'> } | { agent: { name: string; character: Character; addedBy: Id<'members'> } }

export async function addMember(
  ctx: MutationCtx,
  teamId: Id<'teams'>,
  newcomer: Newcomer,
  role: Role,
): Promise<Doc<'members'>> {
  if ((await membersOf(ctx, teamId)).length >= MAX_MEMBERS) {
    refuse('conflict', `This team is full: it has ${MAX_MEMBERS} members.`)
  }
  const place = { teamId, role, joinedAt: Date.now() }
  const memberId =
    'agent' in newcomer
      ? await ctx.db.insert('members', { ...place, kind: 'agent', ...newcomer.agent })
      : await seatPerson(ctx, newcomer.person, place)
  const member = await getMember(ctx, memberId)
  await startReading(ctx, member)
  if (member.kind === 'person') await logActivity(ctx, member, 'member.joined', memberId)
  return member
}

export function addVoice(ctx: MutationCtx, voice: { teamId: Id<'teams'>; name: string; machineId: Id<'machines'> }) {
  const joinedAt = Date.now()
  return ctx.db.insert('members', { ...voice, kind: 'agent', role: 'member', joinedAt, removedAt: joinedAt })
}

export async function requireRoomForTeam(ctx: QueryCtx, person: Doc<'people'>): Promise<void> {
  if ((await membershipsOf(ctx, person._id)).length < MAX_TEAMS) return
  refuse('conflict', `You're in ${MAX_TEAMS} teams, which is as many as one person can be in.`)
}

async function seatPerson(
  ctx: MutationCtx,
  { _id: personId, name, avatarUrl }: Doc<'people'>,
  place: Pick<Doc<'members'>, 'teamId' | 'role' | 'joinedAt'>,
): Promise<Id<'members'>> {
  await claimName(ctx, place.teamId, name)
  const earlier = await findMemberRow(ctx, place.teamId, personId)
  if (!earlier) return ctx.db.insert('members', { ...place, kind: 'person', personId, name, avatarUrl })
  await ctx.db.patch(earlier._id, { ...place, name, avatarUrl, removedAt: undefined })
  return earlier._id
}
