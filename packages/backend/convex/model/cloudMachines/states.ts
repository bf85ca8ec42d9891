/*
 * Moves cloud machine rows from state to state and schedules the checks that act on them. `enter`
 * is the shared step: it clears what the old state left behind, applies the new fields and
 * schedules a check if one is due. `wakeMachine` and `bridgeCameUp` choose the next state from the
 * current one, and do nothing for a machine without a cloud row.
 */
import { internal } from '../../_generated/api'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { type CloudMachine, type CloudState, isBooting, vCloudMachine } from '../../lib/cloudRules'
import { MINUTE_MS } from '../../lib/durations'
import { getRow } from '../rows'

export type Cloud = Doc<'cloudMachines'>

export async function cloudOf(ctx: QueryCtx, machine: Doc<'machines'>): Promise<Cloud | undefined> {
  return machine.cloudId && getRow(ctx, machine.cloudId)
}

/**
 * Copies only the fields named in `vCloudMachine`, so a field that the table alone declares stays
 * out of the result.
 */
export function showCloud(cloud: Cloud): CloudMachine {
  const shown = Object.entries(cloud).filter(([name]) => name in vCloudMachine.fields)
  return Object.fromEntries(shown) as CloudMachine
}

/** Whatever belonged to the state before goes with it. */
export async function enter(ctx: MutationCtx, cloud: Cloud, state: CloudState, fields: Partial<Cloud> = {}) {
  // In a Convex patch `undefined` removes a field, and `fields` comes last so that it wins over
  // the resets. `call` and `wakeReason` aren't reset: a provider call under way stays recorded
  // across the change.
  await ctx.db.patch(cloud._id, {
    state,
    stateChangedAt: Date.now(),
    stopFailed: false,
    startsAfterStop: false,
    attempts: 0,
    stopReason: undefined,
    stoppedAt: undefined,
    stopsIdleAt: undefined,
    runningSince: undefined,
    lastError: undefined,
    wantedSince: undefined,
    dueAt: undefined,
    hadWork: undefined,
    ...fields,
  })
  if (fields.dueAt !== undefined) await checkAt(ctx, cloud, fields.dueAt)
}

export async function checkAt(ctx: MutationCtx, cloud: Pick<Cloud, '_id'>, at: number): Promise<void> {
  await ctx.scheduler.runAt(at, internal.cloudMachines.check, { cloudId: cloud._id })
}

/** Quiet for any other machine. What the bridge's inbox holds waits until it is back. */
export async function wakeMachine(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  wakeReason: Cloud['wakeReason'] = 'work',
) {
  const cloud = await cloudOf(ctx, machine)
  // A stop under way can't be turned into a start, so the wish is noted on the row instead. States
  // without a case, such as `creating` or `deleting`, are left as they are.
  switch (cloud?.state) {
    case 'stopped':
    case 'failed':
      return enter(ctx, cloud, 'starting', { wakeReason, dueAt: Date.now() })
    case 'stopping':
      return ctx.db.patch(cloud._id, { startsAfterStop: true, wakeReason })
    case 'running':
      // Work may begin and end between two checks.
      if (wakeReason === 'work') await ctx.db.patch(cloud._id, { stopsIdleAt: idleDeadline(cloud) })
  }
}

export async function bridgeCameUp(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  const cloud = await cloudOf(ctx, machine)
  // Outside a booting state a registration changes nothing, so `runningSince` isn't reset by it.
  if (!cloud || !isBooting(cloud.state)) return
  await enter(ctx, cloud, 'running', { runningSince: Date.now(), stopsIdleAt: idleDeadline(cloud) })
}

/**
 * Counted from the moment of the call: with `idleMinutes` at 10, the deadline is 600,000 ms from
 * now.
 */
export function idleDeadline({ idleMinutes }: Cloud): number {
  return Date.now() + idleMinutes * MINUTE_MS
}
