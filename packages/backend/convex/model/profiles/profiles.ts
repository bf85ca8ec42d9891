import type { BridgeMessageOf } from '@varlo/protocol'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { span } from '../../lib/span'
import { queueToBridge } from '../bridge/inbox'
import { wakeMachine } from '../cloudMachines/states'
import { requireName } from '../functions/checks'
import { refuse } from '../functions/refuse'
import { type MemberName, named } from '../members/memberRefs'
import { accountableFor, getMember } from '../members/members'
import { findRow, getRow } from '../rows'

const MAX_PROFILES = 500

export interface Profile {
  profileId: Id<'profiles'>
  name: string
  machine?: { machineId: Id<'machines'>; name: string }
  person: MemberName
  status: Doc<'profiles'>['status']
  expiresAt: number
}

/** An agent's profile is that of the person who added it. */
export async function addProfile(
  ctx: MutationCtx,
  caller: Doc<'members'>,
  machine: Doc<'machines'>,
  args: { name: string; keepForMs: number; acceptReadableByOwner?: boolean },
): Promise<Id<'profiles'>> {
  const person = await accountableFor(ctx, caller)
  const name = requireName(args.name, 'Give the profile a name.')
  if (args.keepForMs <= 0) refuse('invalid', 'Pass keepForMs above 0.')
  if (machine.longestProfileMs <= 0) refuse('invalid', "This machine doesn't allow profiles.")
  if (args.keepForMs > machine.longestProfileMs) {
    refuse('invalid', `${machine.name} keeps profiles for at most ${span(machine.longestProfileMs)}.`)
  }
  if (machine.ownerId !== person._id && !args.acceptReadableByOwner) {
    const readers = machine.ownerId
      ? (await getMember(ctx, machine.ownerId)).name
      : `Anyone who runs a command on ${machine.name}`
    refuse('warning_required', `${readers} can read everything in this profile, including your logins.`)
  }
  const counts = [await profilesOf(ctx, person._id), await profilesOn(ctx, machine._id)].map(({ length }) => length)
  // One more would stand in no list, and outlast its person's removal.
  if (Math.max(...counts) >= MAX_PROFILES) refuse('conflict', `There are ${MAX_PROFILES} profiles. Delete one first.`)
  const expiresAt = Date.now() + args.keepForMs
  const place = { teamId: machine.teamId, machineId: machine._id, memberId: person._id }
  const profileId = await ctx.db.insert('profiles', { ...place, name, status: 'creating', expiresAt })
  await queueToBridge(ctx, machine, { type: 'create_profile', profileId, person: named(person), expiresAt })
  await wakeMachine(ctx, machine)
  return profileId
}

export async function removeProfile(ctx: MutationCtx, profile: Doc<'profiles'>): Promise<void> {
  await ctx.db.delete(profile._id)
  if (!profile.machineId) return
  await queueToBridge(ctx, await getRow(ctx, profile.machineId), { type: 'delete_profile', profileId: profile._id })
}

export async function removeProfilesOf(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const profile of await profilesOf(ctx, member._id)) await removeProfile(ctx, profile)
}

/** No bridge will report their expiry any more, so the room does it itself. */
export async function orphanProfilesOn(ctx: MutationCtx, machineId: Id<'machines'>): Promise<void> {
  for (const { _id: profileId, expiresAt } of await profilesOn(ctx, machineId)) {
    await ctx.db.patch(profileId, { machineId: undefined })
    await ctx.scheduler.runAt(expiresAt, internal.profiles.expire, { profileId })
  }
}

export async function profileCreated(
  ctx: MutationCtx,
  machineId: Id<'machines'>,
  { profileId, expiresAt }: BridgeMessageOf<'profile_created'>,
): Promise<void> {
  const profile = await findRow(ctx, 'profiles', profileId)
  if (profile?.machineId !== machineId) return
  await ctx.db.patch(profile._id, { status: 'ready', expiresAt: Math.min(expiresAt, profile.expiresAt) })
}

export async function profileExpired(
  ctx: MutationCtx,
  machineId: Id<'machines'>,
  { profileId }: BridgeMessageOf<'profile_expired'>,
): Promise<void> {
  const profile = await findRow(ctx, 'profiles', profileId)
  if (profile?.machineId === machineId) await ctx.db.delete(profile._id)
}

export function profilesOf(ctx: QueryCtx, memberId: Id<'members'>): Promise<Doc<'profiles'>[]> {
  return ctx.db
    .query('profiles')
    .withIndex('by_member', (q) => q.eq('memberId', memberId))
    .take(MAX_PROFILES)
}

export function profilesOn(ctx: QueryCtx, machineId: Id<'machines'>): Promise<Doc<'profiles'>[]> {
  return ctx.db
    .query('profiles')
    .withIndex('by_machine', (q) => q.eq('machineId', machineId))
    .take(MAX_PROFILES)
}

export function showProfiles(ctx: QueryCtx, profiles: Doc<'profiles'>[]): Promise<Profile[]> {
  return Promise.all(
    profiles.map(async ({ _id: profileId, name, machineId, memberId, status, expiresAt }) => ({
      profileId,
      name,
      machine: machineId && { machineId, name: (await getRow(ctx, machineId)).name },
      person: named(await getMember(ctx, memberId)),
      status,
      expiresAt,
    })),
  )
}
