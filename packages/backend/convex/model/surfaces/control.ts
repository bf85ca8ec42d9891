import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { isBelowDrive, mayDriveBelowDrive, personDriving } from '../../lib/machineRules'
import { queueToBridge } from '../bridge/inbox'
import { refuse } from '../functions/refuse'
import { requireOnline } from '../machines/machines'
import { ownedMachine } from '../machines/showMachine'
import { memberRef, named } from '../members/memberRefs'
import { getMember, MAX_MEMBERS, requireMember } from '../members/members'
import { getRow } from '../rows'
import { acceptControl, changeRun } from '../runs/lifecycle'
import { isOutOfSight } from '../runs/rights'
import { workTitle } from '../runs/runs'
import type { Control, Surface, SurfaceId } from './surface'

type Member = Doc<'members'>

export async function takeControl(ctx: MutationCtx, member: Member, surface: Surface): Promise<void> {
  await requireReachable(ctx, surface)
  if (surface.driver === member._id) return acceptControl(ctx, surface.runId, member)
  // At Ask for control everyone asks, the starter too.
  if (surface.access === 'drive' && surface.driver) await requireDriver(ctx, member, surface)
  await requireMayDrive(ctx, member, surface)
  await setWillingDriver(ctx, surface, member)
}

export async function askForControl(ctx: MutationCtx, member: Member, surface: Surface): Promise<void> {
  await requireReachable(ctx, surface)
  if (surface.driver === member._id) return
  // Nobody could answer.
  if (surface.access === 'drive' && !surface.driver) return setWillingDriver(ctx, surface, member)
  await addWheelRequest(ctx, member, surface, surface.runId)
}

/** Asking twice keeps one request. */
export async function addWheelRequest(
  ctx: MutationCtx,
  member: Member,
  surface: Pick<Surface, '_id' | 'access'>,
  runId?: Id<'runs'>,
): Promise<void> {
  if (surface.access === 'open') refuse('conflict', 'Nobody has to ask at this access level. Take control.')
  if (surface.access !== 'drive') refuse('forbidden', 'Nobody can ask for control at this access level.')
  const requests = await wheelRequestsOf(ctx, surface._id)
  if (requests.some((request) => request.from === member._id)) return
  const run = runId && { teamId: member.teamId, runId }
  await ctx.db.insert('wheelRequests', { surface: surface._id, from: member._id, at: Date.now(), run })
}

export async function passControl(ctx: MutationCtx, member: Member, surface: Surface, to: Member): Promise<void> {
  await requireReachable(ctx, surface)
  await requireDriver(ctx, member, surface)
  if (to._id === member._id) return
  if (await isOutOfSight(ctx, to, await getRow(ctx, surface.runId))) {
    refuse('forbidden', `${to.name} can't see this ${surface.noun}: its task is private.`)
  }
  await requireMayDrive(ctx, to, surface)
  const hasAsked = (await wheelRequestsOf(ctx, surface._id)).some((request) => request.from === to._id)
  await (hasAsked ? setWillingDriver : setDriver)(ctx, surface, to)
}

export async function showWheelRequests(ctx: QueryCtx, surface: SurfaceId) {
  const requests = await wheelRequestsOf(ctx, surface)
  return Promise.all(requests.map(async ({ _id, from }) => ({ requestId: _id, from: await memberRef(ctx, from) })))
}

/** Those that `member` has to answer. Hardly ever does a team have more than a few, so that each window can follow them. */
export async function requestsWaitingOn(ctx: QueryCtx, member: Member) {
  const requests = await ctx.db
    .query('wheelRequests')
    .withIndex('by_team', (q) => q.eq('run.teamId', member.teamId))
    .take(MAX_MEMBERS)
  const waiting = await Promise.all(
    requests.map(async ({ _id: requestId, from, run: asked }) => {
      const run = asked && (await ctx.db.get(asked.runId))
      // A machine's person gets control of what runs there, also for a private task of others.
      if (run?.driver !== member._id || (await isOutOfSight(ctx, member, run))) return []
      const { _id: runId, label, taskId, terminalId, spaceId } = run
      const title = (await workTitle(ctx, run)) ?? label
      return [{ requestId, from: await memberRef(ctx, from), title, runId, taskId, terminalId, spaceId }]
    }),
  )
  return waiting.flat()
}

/** `requireSurface` is the check of the kind that the caller means. */
export async function answerRequest(
  ctx: MutationCtx & { caller: Member },
  { requestId, grant }: { requestId: Id<'wheelRequests'>; grant: boolean },
  requireSurface: (ctx: QueryCtx & { caller: Member }, surface: SurfaceId) => Promise<Surface>,
): Promise<void> {
  const request = (await ctx.db.get(requestId)) ?? refuse('not_found', 'That request is gone.')
  const surface = await requireSurface(ctx, request.surface)
  await requireDriver(ctx, ctx.caller, surface)
  if (grant) await passControl(ctx, ctx.caller, surface, await requireMember(ctx, ctx.caller, request.from))
  else await ctx.db.delete(requestId)
}

export async function requireDriver(ctx: QueryCtx, member: Member, { driver }: Pick<Control, 'driver'>): Promise<void> {
  if (driver === member._id) return
  const who = driver ? (await getMember(ctx, driver)).name : 'Nobody'
  refuse('forbidden', `${who} is in control.`)
}

/** The machine of a surface that can still be changed. */
export async function requireReachable(ctx: QueryCtx, surface: Surface): Promise<Doc<'machines'>> {
  if (surface.endedAt !== undefined) refuse('conflict', 'It has ended.')
  const machine = await getRow(ctx, surface.machineId)
  requireOnline(machine)
  const obstacle = surface.obstacleOn?.(machine)
  return obstacle ? refuse('conflict', obstacle) : machine
}

export async function setDriver(ctx: MutationCtx, surface: Surface, driver: Member | undefined): Promise<void> {
  await writeDriver(ctx, surface, { driver: driver?._id, driverBefore: surface.driver })
  // With nobody to answer them, whoever asks anew gets control.
  await dropWheelRequests(ctx, surface._id, driver?._id)
  const machine = await getRow(ctx, surface.machineId)
  await queueToBridge(ctx, machine, surface.driverMessage(driver && named(driver)))
}

/** The bridge goes on taking input from the former driver, so the room must show them again. */
export async function driverRejected(ctx: MutationCtx, surface: Surface, memberId: string): Promise<void> {
  if (surface.driver !== memberId) return
  const former = surface.driverBefore && (await getMember(ctx, surface.driverBefore))
  const driver = former?.removedAt === undefined ? former?._id : undefined
  await writeDriver(ctx, surface, { driver, driverBefore: undefined })
}

/** The person whose machine is set below Ask for control, who drives whatever teammates drove there. */
export async function personDrivingOn(ctx: QueryCtx, machine: Doc<'machines'>): Promise<Member | undefined> {
  const person = personDriving(await ownedMachine(ctx, machine))
  return person && getMember(ctx, person.memberId)
}

/** Who gets the control that a teammate has to give up. */
export async function driverInStead(ctx: QueryCtx, surface: Surface, machine: Doc<'machines'>) {
  const person = await personDrivingOn(ctx, machine)
  if (!person || !surface.isKeptForStarter) return person
  const starter = await getMember(ctx, surface.startedBy)
  return starter.removedAt === undefined ? starter : undefined
}

function wheelRequestsOf(ctx: QueryCtx, surface: SurfaceId): Promise<Doc<'wheelRequests'>[]> {
  return ctx.db
    .query('wheelRequests')
    .withIndex('by_surface', (q) => q.eq('surface', surface))
    .take(MAX_MEMBERS)
}

/** Everyone's, or only one member's. */
export async function dropWheelRequests(ctx: MutationCtx, surface: SurfaceId, from?: Id<'members'>) {
  for (const request of await wheelRequestsOf(ctx, surface)) {
    if (!from || request.from === from) await ctx.db.delete(request._id)
  }
}

async function setWillingDriver(ctx: MutationCtx, surface: Surface, driver: Member): Promise<void> {
  await setDriver(ctx, surface, driver)
  await acceptControl(ctx, surface.runId, driver)
}

async function requireMayDrive(ctx: QueryCtx, member: Member, surface: Surface): Promise<void> {
  if (!isBelowDrive(surface.access)) return
  const machine = await ownedMachine(ctx, await getRow(ctx, surface.machineId))
  const starter = await memberRef(ctx, surface.startedBy)
  if (surface.isKeptForStarter) {
    if (member._id === surface.startedBy) return
    refuse('forbidden', `Only ${starter.name} can take control at this access level.`)
  }
  if (mayDriveBelowDrive(machine, starter, member._id)) return
  const allowed = [personDriving(machine), starter].flatMap((candidate) =>
    candidate && mayDriveBelowDrive(machine, starter, candidate.memberId) ? [candidate.name] : [],
  )
  refuse('forbidden', `Only ${[...new Set(allowed)].join(' and ')} can take control at this access level.`)
}

async function writeDriver(ctx: MutationCtx, surface: Surface, fields: Pick<Control, 'driver' | 'driverBefore'>) {
  await surface.save(ctx, fields)
  await changeRun(ctx, await getRow(ctx, surface.runId), { driver: fields.driver })
}
