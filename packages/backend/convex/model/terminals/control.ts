import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { isBelowDrive, mayDriveBelowDrive, personDriving } from '../../lib/machineRules'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../call/refuse'
import { requireOnline } from '../machines/machines'
import { ownedMachine } from '../machines/showMachine'
import { memberRef, named } from '../members/memberRefs'
import { getMember, MAX_MEMBERS } from '../members/members'
import { getRow } from '../rows'
import { acceptControl, changeRun } from '../runs/lifecycle'
import { isOver } from './terminals'

type Terminal = Doc<'terminals'>
type Member = Doc<'members'>

export async function takeControl(ctx: MutationCtx, member: Member, terminal: Terminal): Promise<void> {
  await requireReachable(ctx, terminal)
  if (terminal.driver === member._id) return acceptControl(ctx, terminal.runId, member)
  // At Ask for control everyone asks, the starter too.
  if (terminal.access === 'drive' && terminal.driver) await requireDriver(ctx, member, terminal)
  await requireMayDrive(ctx, member, terminal)
  await setWillingDriver(ctx, terminal, member)
}

export async function askForControl(ctx: MutationCtx, member: Member, terminal: Terminal): Promise<void> {
  await requireReachable(ctx, terminal)
  if (terminal.driver === member._id) return
  if (terminal.access === 'open') refuse('conflict', 'Nobody has to ask at this access level. Take control.')
  if (terminal.access !== 'drive') refuse('forbidden', 'Nobody can ask for control at this access level.')
  // Nobody could answer.
  if (!terminal.driver) return setWillingDriver(ctx, terminal, member)
  const requests = await wheelRequestsOf(ctx, terminal._id)
  if (requests.some((request) => request.from === member._id)) return
  await ctx.db.insert('wheelRequests', { surface: terminal._id, from: member._id, at: Date.now() })
}

export async function passControl(ctx: MutationCtx, member: Member, terminal: Terminal, to: Member): Promise<void> {
  await requireReachable(ctx, terminal)
  await requireDriver(ctx, member, terminal)
  if (to._id === member._id) return
  await requireMayDrive(ctx, to, terminal)
  const hasAsked = (await wheelRequestsOf(ctx, terminal._id)).some((request) => request.from === to._id)
  await (hasAsked ? setWillingDriver : setDriver)(ctx, terminal, to)
}

export async function requireDriver(ctx: QueryCtx, member: Member, { driver }: Terminal): Promise<void> {
  if (driver === member._id) return
  const who = driver ? (await getMember(ctx, driver)).name : 'Nobody'
  refuse('forbidden', `${who} is in control.`)
}

/** The machine of a terminal that can still be changed. */
export async function requireReachable(ctx: QueryCtx, terminal: Terminal): Promise<Doc<'machines'>> {
  if (isOver(terminal)) refuse('conflict', 'It has ended.')
  const machine = await getRow(ctx, terminal.machineId)
  requireOnline(machine)
  return machine
}

export async function setDriver(ctx: MutationCtx, terminal: Terminal, driver: Member | undefined): Promise<void> {
  await writeDriver(ctx, terminal, { driver: driver?._id, driverBefore: terminal.driver })
  if (driver) await dropWheelRequests(ctx, terminal._id, driver._id)
  const machine = await getRow(ctx, terminal.machineId)
  const change = { terminalId: terminal._id, driver: driver && named(driver) }
  await queueToBridge(ctx, machine, { type: 'driver_changed', ...change })
}

/** The bridge goes on taking input from the former driver, so the room must show them again. */
export async function driverRejected(ctx: MutationCtx, terminal: Terminal, memberId: string): Promise<void> {
  if (terminal.driver !== memberId) return
  const former = terminal.driverBefore && (await getMember(ctx, terminal.driverBefore))
  const driver = former?.removedAt === undefined ? former?._id : undefined
  await writeDriver(ctx, terminal, { driver, driverBefore: undefined })
}

/** The person whose machine is set below Ask for control, who drives whatever teammates drove there. */
export async function personDrivingOn(ctx: QueryCtx, machine: Doc<'machines'>): Promise<Member | undefined> {
  const person = personDriving(await ownedMachine(ctx, machine))
  return person && getMember(ctx, person.memberId)
}

export function wheelRequestsOf(ctx: QueryCtx, surface: Id<'terminals'>): Promise<Doc<'wheelRequests'>[]> {
  return ctx.db
    .query('wheelRequests')
    .withIndex('by_surface', (q) => q.eq('surface', surface))
    .take(MAX_MEMBERS)
}

/** Everyone's, or only one member's. */
export async function dropWheelRequests(ctx: MutationCtx, surface: Id<'terminals'>, from?: Id<'members'>) {
  for (const request of await wheelRequestsOf(ctx, surface)) {
    if (!from || request.from === from) await ctx.db.delete(request._id)
  }
}

async function setWillingDriver(ctx: MutationCtx, terminal: Terminal, driver: Member): Promise<void> {
  await setDriver(ctx, terminal, driver)
  await acceptControl(ctx, terminal.runId, driver)
}

async function requireMayDrive(ctx: QueryCtx, member: Member, terminal: Terminal): Promise<void> {
  if (!isBelowDrive(terminal.access)) return
  const machine = await ownedMachine(ctx, await getRow(ctx, terminal.machineId))
  const starter = await memberRef(ctx, terminal.startedBy)
  if (mayDriveBelowDrive(machine, starter, member._id)) return
  const allowed = [personDriving(machine), starter].flatMap((candidate) =>
    candidate && mayDriveBelowDrive(machine, starter, candidate.memberId) ? [candidate.name] : [],
  )
  refuse('forbidden', `Only ${[...new Set(allowed)].join(' and ')} can take control at this access level.`)
}

/** The driver stands on terminal and run alike, so that the list of terminals doesn't wake with run states. */
async function writeDriver(ctx: MutationCtx, terminal: Terminal, fields: Pick<Terminal, 'driver' | 'driverBefore'>) {
  await ctx.db.patch(terminal._id, fields)
  await changeRun(ctx, await getRow(ctx, terminal.runId), { driver: fields.driver })
}
