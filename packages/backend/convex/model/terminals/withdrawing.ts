import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { getMember } from '../members/members'
import { whyBarredFrom } from '../runs/startChecks'
import { askToStop, closeTerminal, endTerminal } from './ending'
import { goingTerminalsIn, goingTerminalsOn } from './terminals'

/** The starts that still wait for the bridge, and that the machine would now refuse. */
export async function withdrawStartsOn(ctx: MutationCtx, machine: Doc<'machines'>): Promise<void> {
  for (const terminal of (await goingTerminalsOn(ctx, machine._id)).filter(isStarting)) {
    const failReason = await whyBarredFrom(ctx, await getMember(ctx, terminal.startedBy), machine)
    if (!failReason) continue
    await askToStop(ctx, terminal)
    await closeTerminal(ctx, terminal, { state: 'failed', failReason })
  }
}

/** Nothing may start in the name of someone who has left. */
export async function withdrawStartsOf(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const terminal of (await goingTerminalsIn(ctx, member.teamId)).filter(isStarting)) {
    if (terminal.startedBy !== member._id) continue
    await askToStop(ctx, terminal)
    await endTerminal(ctx, terminal, { state: 'failed', failReason: `${member.name} left the team before it started.` })
  }
}

function isStarting(terminal: Doc<'terminals'>): boolean {
  return terminal.status === 'starting'
}
