import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { goesWith } from '../machines/machines'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { whyBarredFrom, whyWithdrawn } from '../runs/startChecks'
import { askToStop, closeTerminal, endTerminal } from './ending'
import { goingTerminalsIn } from './terminals'

/** True when it still waited for the bridge, and the machine would now refuse it. */
export async function withdrawBarred(ctx: MutationCtx, machine: Doc<'machines'>, terminal: Doc<'terminals'>) {
  if (terminal.status !== 'starting') return false
  const failReason = await whyBarredFrom(ctx, await getMember(ctx, terminal.startedBy), machine)
  if (!failReason) return false
  await askToStop(ctx, terminal)
  await closeTerminal(ctx, terminal, { state: 'failed', failReason })
  return true
}

/** Nothing may start in the name of someone who has left, or by a key that no longer may start it. */
export async function withdrawStartsOf(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const terminal of await goingTerminalsIn(ctx, member.teamId)) {
    if (terminal.status !== 'starting' || terminal.startedBy !== member._id) continue
    if (goesWith(await getRow(ctx, terminal.machineId), member)) continue
    const failReason = await whyWithdrawn(ctx, await getRow(ctx, terminal.runId))
    if (!failReason) continue
    await askToStop(ctx, terminal)
    await endTerminal(ctx, terminal, { state: 'failed', failReason })
  }
}
