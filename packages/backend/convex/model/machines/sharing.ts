import { internal } from '../../_generated/api'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import { beginUnlinking } from '../bridge/pairings'
import { orphanProfilesOn } from '../profiles/profiles'
import { emptyQueueOf, machineChanged } from '../tasks/queue'
import { endWorkOn } from './endingWork'
import { MAX_MACHINES } from './machines'

export async function stopSharingOn(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  if (machine.sharingStopped) return
  await ctx.db.patch(machine._id, { sharingStopped: true })
  await endWorkOn(ctx, machine._id, 'sharing_stopped')
  await queueToBridge(ctx, machine, { type: 'stop_sharing' })
}

export async function resumeSharingOn(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  if (!machine.sharingStopped) return
  await ctx.db.patch(machine._id, { sharingStopped: false })
  await queueToBridge(ctx, machine, { type: 'resume_sharing' })
  await machineChanged(ctx, machine._id)
}

export async function unlinkMachine(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  await ctx.db.patch(machine._id, { unlinkedAt: Date.now(), online: false })
  await emptyQueueOf(ctx, machine._id)
  await endWorkOn(ctx, machine._id, 'sharing_stopped')
  await orphanProfilesOn(ctx, machine._id)
  await beginUnlinking(ctx, machine)
}

/** Each in a call of its own: so much may run on one that two would be too much. */
export async function unlinkMachinesOf(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  const machines = await ctx.db
    .query('machines')
    .withIndex('by_owner', (q) => q.eq('ownerId', member._id).eq('unlinkedAt', undefined))
    .take(MAX_MACHINES)
  for (const { _id: machineId } of machines)
    await ctx.scheduler.runAfter(0, internal.machines.unlinkLeft, { machineId })
}
