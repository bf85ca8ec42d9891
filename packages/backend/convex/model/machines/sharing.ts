import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { queueToBridge } from '../bridge/inbox'
import { beginUnlinking } from '../bridge/pairings'
import { orphanProfilesOn } from '../profiles/profiles'
import { emptyQueueOf, machineChanged } from '../tasks/queue'
import { closeTerminal } from '../terminals/ending'
import { goingTerminalsOn } from '../terminals/terminals'
import { MAX_MACHINES } from './machines'

export async function stopSharingOn(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  if (machine.sharingStopped) return
  await ctx.db.patch(machine._id, { sharingStopped: true })
  await endWorkOn(ctx, machine, 'sharing_stopped')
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
  await endWorkOn(ctx, machine, 'sharing_stopped')
  await orphanProfilesOn(ctx, machine._id)
  await beginUnlinking(ctx, machine)
}

export async function unlinkMachinesOf(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  const machines = await ctx.db
    .query('machines')
    .withIndex('by_owner', (q) => q.eq('ownerId', member._id).eq('unlinkedAt', undefined))
    .take(MAX_MACHINES)
  for (const machine of machines) await unlinkMachine(ctx, machine)
}

/** Live terminals count as stopped; those still starting fail with `failReason`. */
export async function endWorkOn(
  ctx: MutationCtx,
  machine: Doc<'machines'>,
  failReason: string,
  isSpared: (terminal: Doc<'terminals'>) => boolean = () => false,
): Promise<void> {
  for (const terminal of await goingTerminalsOn(ctx, machine._id)) {
    if (isSpared(terminal)) continue
    await closeTerminal(
      ctx,
      terminal,
      terminal.status === 'live' ? { state: 'stopped' } : { state: 'failed', failReason },
    )
  }
}
