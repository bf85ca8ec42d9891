import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { getMember } from '../members/members'
import { getRow } from '../rows'
import { whyBarredFrom } from '../runs/startChecks'
import { askToStop, closeTerminal, endTerminal } from './ending'

/** True when it still waited for the bridge, and the machine would now refuse it. */
export async function withdrawBarred(ctx: MutationCtx, machine: Doc<'machines'>, terminal: Doc<'terminals'>) {
  if (terminal.status !== 'starting') return false
  const failReason = await whyBarredFrom(ctx, await getMember(ctx, terminal.startedBy), machine)
  if (!failReason) return false
  await askToStop(ctx, terminal)
  await closeTerminal(ctx, terminal, { state: 'failed', failReason })
  return true
}

/** Unless it has started. */
export async function withdrawTerminal(
  ctx: MutationCtx,
  { terminalId }: Doc<'runs'>,
  failReason: string,
): Promise<void> {
  const terminal = terminalId && (await getRow(ctx, terminalId))
  if (terminal?.status !== 'starting') return
  await askToStop(ctx, terminal)
  await endTerminal(ctx, terminal, { state: 'failed', failReason })
}
