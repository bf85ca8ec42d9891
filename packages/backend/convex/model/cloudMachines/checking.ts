import { isAtWork } from '@varlo/protocol'
import { internal } from '../../_generated/api'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { isBooting } from '../../lib/cloudRules'
import { MINUTE_MS } from '../../lib/durations'
import { differs, getRow } from '../rows'
import { goingSpacesOn } from '../spaces/spaces'
import { goingTerminalsOn } from '../terminals/terminals'
import { openThreadsOn } from '../threads/threads'
import { callFor, failStart } from './answers'
import { BOOT_LOG } from './bootScript'
import { stopCloud } from './managing'
import { type Cloud, checkAt, idleDeadline } from './states'

const BRIDGE_WAIT_MS = 5 * MINUTE_MS
const CALL_LAPSES_MS = 4 * MINUTE_MS
// Every window reads the deadline, so it moves only when it comes near.
const MOVE_DEADLINE_MS = 5 * MINUTE_MS
const PROLONG_BEFORE_MS = 10 * MINUTE_MS
// Of each state: one mutation may schedule a thousand functions.
const MAX_CHECKED = 150
const NO_BRIDGE = `The cloud machine started, but its bridge didn't come back within 5 minutes. Its boot log is ${BOOT_LOG} on the machine.`

export async function checkAllClouds(ctx: MutationCtx): Promise<void> {
  for (const state of ['creating', 'starting', 'running', 'stopping', 'failed', 'deleting'] as const) {
    const clouds = await ctx.db
      .query('cloudMachines')
      .withIndex('by_state', (q) => q.eq('state', state).eq('stopFailed', state === 'failed'))
      .take(MAX_CHECKED)
    for (const cloud of clouds) await checkAt(ctx, cloud, Date.now())
  }
}

/** Does what is due for one machine. */
export async function checkCloud(ctx: MutationCtx, cloud: Cloud): Promise<void> {
  const now = Date.now()
  if (cloud.state === 'running') return checkRunning(ctx, cloud)
  if (isBooting(cloud.state) && now >= cloud.stateChangedAt + BRIDGE_WAIT_MS) {
    return failStart(ctx, cloud, 'bridge_missing', NO_BRIDGE)
  }
  const kind = callFor(cloud)
  const isCalling = cloud.call !== undefined && now < cloud.call.lapsesAt
  if (!kind || isCalling || cloud.dueAt === undefined || now < cloud.dueAt) return
  const call = { id: `${kind}:${now}`, lapsesAt: now + CALL_LAPSES_MS }
  // Unless it is answered, the same call is due again when it lapses.
  await ctx.db.patch(cloud._id, { call, dueAt: call.lapsesAt })
  const { _id: cloudId, resourceName, vcpus, region } = cloud
  const box = { resourceName, vcpus, region }
  await ctx.scheduler.runAfter(0, internal.cloudMachines.callProvider, { cloudId, callId: call.id, kind, box })
}

async function checkRunning(ctx: MutationCtx, cloud: Cloud): Promise<void> {
  const { _id: cloudId, resourceName, stopsIdleAt = 0, sessionEndsAt = 0, runningSince = 0 } = cloud
  const now = Date.now()
  const machine = await getRow(ctx, cloud.machineId)
  const { online } = machine
  // What a silent bridge last reported must not keep a box running for ever.
  const hadWork = online && (await hasLiveWork(ctx, machine))
  const moves = hadWork ? stopsIdleAt - now < MOVE_DEADLINE_MS : cloud.hadWork
  if (!hadWork && !moves && now >= stopsIdleAt) return stopCloud(ctx, cloud, 'idle')
  const fields = { hadWork, ...(moves && { stopsIdleAt: idleDeadline(cloud) }) }
  if (differs(cloud, fields)) await ctx.db.patch(cloudId, fields)

  const prolong = sessionEndsAt - now < PROLONG_BEFORE_MS
  if (online && !prolong) return
  await ctx.scheduler.runAfter(0, internal.cloudMachines.lookAtBox, { cloudId, resourceName, runningSince, prolong })
}

/** One line for each kind of work that keeps a machine awake. */
async function hasLiveWork(ctx: QueryCtx, { _id: machineId }: Doc<'machines'>): Promise<boolean> {
  if ((await goingTerminalsOn(ctx, machineId)).length > 0) return true
  if ((await goingSpacesOn(ctx, machineId)).length > 0) return true
  const threads = await openThreadsOn(ctx, machineId)
  return threads.some(({ starting, run }) => starting || isAtWork(run.state))
}
