import { cutWhole } from '@varlo/protocol/cutWhole'
import { onOneLine } from '@varlo/protocol/hiddenCharacters'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { isBelowDrive } from '../../lib/machineRules'
import { isSameName } from '../../lib/plainNames'
import { logActivity } from '../activity/activity'
import { refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { accountableId } from '../members/memberRefs'
import { isAdmin } from '../members/members'
import { getRow } from '../rows'

export const MAX_MACHINES = 500
const MAX_HOST_LENGTH = 64

type NewMachine = Pick<Doc<'machines'>, 'name' | 'ownerId' | 'hostname' | 'os'>

/** Its settings hold until its first registration brings its own limits. */
export async function addMachine(ctx: MutationCtx, by: Doc<'members'>, fields: NewMachine): Promise<Doc<'machines'>> {
  const machineId = await ctx.db.insert('machines', {
    ...fields,
    name: await distinctName(ctx, by.teamId, fields),
    teamId: by.teamId,
    linkedBy: by._id,
    tools: [],
    features: [],
    online: false,
    mostOpenAccess: 'suggest',
    mostPermissiveMode: 'approval-required',
    slots: 2,
    longestProfileMs: 7 * DAY_MS,
    sharingStopped: false,
  })
  await logActivity(ctx, by, 'machine.linked', machineId)
  return getRow(ctx, machineId)
}

/** The app names every computer of a person alike, and nobody could tell on which of them a run will start. */
async function distinctName(ctx: QueryCtx, teamId: Id<'teams'>, { name, ownerId, hostname = '' }: NewMachine) {
  const others = (await machinesOf(ctx, teamId)).filter((machine) => machine.ownerId === ownerId)
  const isTaken = (wish: string) => others.some((other) => isSameName(other.name, wish))
  if (!isTaken(name)) return name
  const host = cutWhole(onOneLine(hostname), MAX_HOST_LENGTH)
  const withHost = host ? `${name} (${host})` : name
  let free = withHost
  for (let number = 2; isTaken(free); number++) free = `${withHost} ${number}`
  return free
}

/** Those that are linked. */
export function machinesOf(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'machines'>[]> {
  return ctx.db
    .query('machines')
    .withIndex('by_team', (q) => q.eq('teamId', teamId).eq('unlinkedAt', undefined))
    .take(MAX_MACHINES)
}

/** One more would stand in no list, and outlast its owner's removal. */
export async function requireRoomForMachine(ctx: QueryCtx, teamId: Id<'teams'>): Promise<void> {
  if ((await machinesOf(ctx, teamId)).length < MAX_MACHINES) return
  refuse('conflict', `This team has ${MAX_MACHINES} machines, which is as many as it can have. Unlink one first.`)
}

export async function requireMachine(
  ctx: QueryCtx,
  caller: Doc<'members'>,
  machineId: Id<'machines'>,
): Promise<Doc<'machines'>> {
  const machine = await ctx.db.get(machineId)
  return machine?.teamId === caller.teamId && machine.unlinkedAt === undefined ? machine : refuseNotFound()
}

export async function requireChangeableMachine(
  ctx: QueryCtx,
  caller: Doc<'members'>,
  machineId: Id<'machines'>,
): Promise<Doc<'machines'>> {
  const machine = await requireMachine(ctx, caller, machineId)
  if (await mayChangeMachine(ctx, caller, machine)) return machine
  const who = machine.ownerId ? (await getRow(ctx, machine.ownerId)).name : 'admins'
  return refuse('forbidden', `Only ${who} can change ${machine.name}.`)
}

export async function mayChangeMachine(ctx: QueryCtx, member: Doc<'members'>, machine: Doc<'machines'>) {
  return machine.ownerId ? machine.ownerId === accountableId(member) : isAdmin(ctx, member)
}

/** A personal machine below Ask for control: teammates start, drive and answer nothing there. */
export function isKeptByItsPerson(machine: Doc<'machines'>): boolean {
  return machine.ownerId !== undefined && isBelowDrive(machine.mostOpenAccess)
}

/** A personal machine at View, where a message from a teammate would steer an agent that they may only watch. */
export function isOnlyWatched(machine: Doc<'machines'>): boolean {
  return machine.ownerId !== undefined && machine.mostOpenAccess === 'watch'
}

/** Whoever has left takes their own machine along, and all that runs there ends with it. */
export function goesWith({ ownerId }: Doc<'machines'>, member: Doc<'members'>): boolean {
  return member.removedAt !== undefined && ownerId === member._id
}

export function requireOnline(machine: Doc<'machines'>): void {
  if (!machine.online) refuse('conflict', `${machine.name} is offline.`)
}

export function requireSharing(machine: Doc<'machines'>): void {
  if (machine.sharingStopped) refuse('conflict', 'Sharing is stopped on this machine.')
  requireOnline(machine)
}
