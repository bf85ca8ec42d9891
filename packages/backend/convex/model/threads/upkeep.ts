import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { findQueued } from '../bridge/inbox'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { changeRun } from '../runs/lifecycle'
import { isOutOfSight } from '../runs/rights'
import { isFinished } from '../runs/runs'
import { whyBarredFrom } from '../runs/startChecks'
import { keepWithinMachine } from '../surfaces/access'
import { leaveSurface } from '../surfaces/leaving'
import { endThread, giveUpThread } from './ending'
import { failLostMessages } from './messages'
import { keepModeWithinCap } from './modes'
import { threadSurface } from './surface'
import { openThreadsIn } from './threads'

/** Threads live in T3 Code and outlast the bridge. Until it reports them anew, nobody knows what they do. */
export async function loseThreadsOn(ctx: MutationCtx, { _id, teamId }: Doc<'machines'>, failReason: string) {
  for (const thread of await openThreadsIn(ctx, teamId, _id)) {
    const { run, machine, startSeq = 0 } = thread
    const isUnlinked = machine.unlinkedAt !== undefined
    await failLostMessages(ctx, thread)
    if (thread.starting) {
      const stillWaits = !isUnlinked && !machine.sharingStopped && (await findQueued(ctx, _id, startSeq))
      if (!stillWaits) await giveUpThread(ctx, thread, failReason)
    } else if (isUnlinked) await endThread(ctx, thread, 'stopped')
    else if (!isFinished(run)) await changeRun(ctx, run, { state: 'unknown', prompt: undefined })
  }
}

export async function keepThreadsWithin(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  for (const thread of await openThreadsIn(ctx, machine.teamId, machine._id)) {
    const surface = threadSurface(thread)
    const bar = thread.starting && (await whyBarredFrom(ctx, await getMember(ctx, surface.startedBy), machine))
    if (bar) {
      await giveUpThread(ctx, thread, bar)
      continue
    }
    await keepWithinMachine(ctx, surface, machine)
    await keepModeWithinCap(ctx, { ...thread, run: await getRow(ctx, thread.runId) })
  }
}

/** Those that the member may no longer see. */
export async function leaveThreads(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const thread of await openThreadsIn(ctx, member.teamId)) {
    if (!(await isOutOfSight(ctx, member, thread.run))) continue
    const isTheirStart = thread.starting && thread.run.startedBy === member._id && member.removedAt !== undefined
    if (isTheirStart) await giveUpThread(ctx, thread, `${member.name} left the team before it started.`)
    else await leaveSurface(ctx, member, threadSurface(thread))
  }
}
