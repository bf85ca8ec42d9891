/*
 * Creates, stops and deletes a team's cloud machines and reports their settings. Nothing here
 * calls the provider: each change writes the wanted state and a due time to the `cloudMachines`
 * row, then schedules a check through `enter` or `checkAt`. Stopping and deleting also end the
 * machine's work in the same mutation, after the row has been updated.
 */
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { type CloudState, IDLE_MINUTES, isGone, REGION, VCPU_CHOICES } from '../../lib/cloudRules'
import { queueToBridge, withdrawStarts } from '../bridge/inbox'
import { requireName } from '../functions/checks'
import { refuse } from '../functions/refuse'
import { endWorkOn } from '../machines/endingWork'
import { addMachine, MAX_MACHINES, requireMachine, requireRoomForMachine } from '../machines/machines'
import { requireFreeName } from '../members/names'
import { getRow } from '../rows'
import { emptyQueueOf } from '../tasks/queue'
import { CLOUD_LIMITS } from './bootScript'
import { missingSettings } from './provider'
import { type Cloud, checkAt, cloudOf, enter } from './states'

export async function cloudSettings(ctx: QueryCtx, teamId: Id<'teams'>) {
  const missing = missingSettings()
  // Both lists come from the team and state index, cut off at `MAX_MACHINES` rows.
  const inState = (state: CloudState) =>
    ctx.db
      .query('cloudMachines')
      .withIndex('by_team_state', (q) => q.eq('teamId', teamId).eq('state', state))
      .take(MAX_MACHINES)
  // `since` is the moment the stop or delete was asked for; a row without `wantedSince` falls back
  // to its last change of state.
  const show = async ({ machineId, wantedSince, stateChangedAt, attempts, lastError }: Cloud) => {
    const { name } = await getRow(ctx, machineId)
    return { machineId, name, since: wantedSince ?? stateChangedAt, attempts, lastError }
  }
  return {
    configured: missing.length === 0,
    missing,
    vcpuChoices: VCPU_CHOICES,
    region: REGION,
    idleMinutes: IDLE_MINUTES,
    deleting: await Promise.all((await inState('deleting')).map(show)),
    notStopped: await Promise.all((await inState('failed')).filter((cloud) => cloud.stopFailed).map(show)),
  }
}

/**
 * The name, size, settings and room are checked before `addMachine` writes.
 */
export async function addCloudMachine(ctx: MutationCtx, admin: Doc<'members'>, args: { name: string; vcpus: number }) {
  const name = requireName(args.name, 'Enter a name for this machine.')
  await requireFreeName(ctx, { teamId: admin.teamId, name, bearer: 'machine' })
  if (!VCPU_CHOICES.includes(args.vcpus)) refuse('invalid', `Pass vcpus as one of ${VCPU_CHOICES.join(', ')}.`)
  if (missingSettings().length > 0) refuse('conflict', "Cloud machines aren't configured yet.")
  await requireRoomForMachine(ctx, admin.teamId)
  // The machine comes first because its id goes into the cloud row, both as `machineId` and inside
  // `resourceName`.
  const { _id: machineId } = await addMachine(ctx, admin, { name, os: 'linux' })
  const now = Date.now()
  const cloudId = await ctx.db.insert('cloudMachines', {
    teamId: admin.teamId,
    machineId,
    provider: 'vercel',
    resourceName: `varlo-${machineId}`,
    region: REGION,
    vcpus: args.vcpus,
    idleMinutes: IDLE_MINUTES,
    state: 'creating',
    stateChangedAt: now,
    wakeReason: 'created',
    stopFailed: false,
    startsAfterStop: false,
    attempts: 0,
    dueAt: now,
  })
  // With its limits known beforehand, its first registration leaves the careful settings of a new machine alone.
  await ctx.db.patch(machineId, { cloudId, limits: CLOUD_LIMITS })
  // The row was inserted without `enter`, which would have scheduled this check, so it has to be
  // done by hand. Without it the row would be due with no check scheduled here.
  await checkAt(ctx, { _id: cloudId }, now)
  return { machineId }
}

export async function requireCloud(ctx: QueryCtx, caller: Doc<'members'>, machineId: Id<'machines'>) {
  const machine = await requireMachine(ctx, caller, machineId)
  const cloud = (await cloudOf(ctx, machine)) ?? refuse('conflict', `${machine.name} isn't a cloud machine.`)
  return { machine, cloud }
}

/**
 * `stopCloud` doesn't look for `deleting` and would move such a row to `stopping`, so that state
 * has to be ruled out before calling it.
 */
export function requireKept({ state }: Cloud): void {
  if (isGone(state)) refuse('conflict', 'Being deleted.')
}

export async function stopCloud(ctx: MutationCtx, cloud: Cloud, stopReason: 'admin' | 'idle'): Promise<void> {
  if (cloud.state === 'stopped') return
  // The stop is already wanted, so the row keeps its state, `wantedSince` and `attempts`, which
  // `enter` would reset. Clearing `startsAfterStop` cancels a wake that came in during the stop.
  if (cloud.state === 'stopping' || cloud.stopFailed) {
    await ctx.db.patch(cloud._id, { startsAfterStop: false })
    await tryAtOnce(ctx, cloud)
  } else {
    await enter(ctx, cloud, 'stopping', { stopReason, wantedSince: Date.now(), dueAt: Date.now() })
  }
  await endCloudWork(ctx, cloud)
}

export async function deleteCloud(ctx: MutationCtx, cloud: Cloud): Promise<void> {
  // A repeated delete only brings the next try forward; the time it was first wanted and its
  // failed tries stay on record.
  if (cloud.state === 'deleting') return tryAtOnce(ctx, cloud)
  await enter(ctx, cloud, 'deleting', { wantedSince: Date.now(), dueAt: Date.now() })
  // Only a delete empties the task queue. A stopped machine can be woken again, so `stopCloud`
  // leaves its queue alone.
  await emptyQueueOf(ctx, cloud.machineId)
  await endCloudWork(ctx, cloud)
}

/** The room's part comes last: it leaves a thread alone whose start still waits for a bridge. */
export async function endCloudWork(ctx: MutationCtx, cloud: Cloud, failReason = 'bridge_stopped'): Promise<void> {
  const machine = await getRow(ctx, cloud.machineId)
  await withdrawStarts(ctx, machine._id)
  // The order of the pair matters: it ends with sharing on, as it was before. A machine whose
  // sharing is already stopped is passed over, or `resume_sharing` would undo that.
  if (machine.online && !machine.sharingStopped) {
    await queueToBridge(ctx, machine, { type: 'stop_sharing' })
    await queueToBridge(ctx, machine, { type: 'resume_sharing' })
  }
  await endWorkOn(ctx, machine._id, failReason)
}

/**
 * Moves `dueAt` to now as well as scheduling the check, since the row may hold a later due time.
 * State and `attempts` stay as they are.
 */
async function tryAtOnce(ctx: MutationCtx, cloud: Cloud): Promise<void> {
  await ctx.db.patch(cloud._id, { dueAt: Date.now() })
  await checkAt(ctx, cloud, Date.now())
}
