import { type ObjectType, v } from 'convex/values'
import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'
import { findTerminalOn } from '../terminals/terminals'
import { findThreadOn } from '../threads/threads'
import { requireLivePairing } from './pairings'

/** How a bridge names one of its runs. */
export const runRef = { token: v.string(), terminalRef: v.optional(v.string()), threadRef: v.optional(v.string()) }

type RunRef = ObjectType<typeof runRef>

export async function requireRunOfBridge(
  ctx: QueryCtx,
  { token, terminalRef, threadRef }: RunRef,
): Promise<Doc<'runs'>> {
  const { machineId } = await requireLivePairing(ctx, token)
  const terminal = terminalRef === undefined ? null : await findTerminalOn(ctx, machineId, terminalRef)
  if (terminal) return getRow(ctx, terminal.runId)
  const thread = threadRef === undefined ? null : await findThreadOn(ctx, machineId, threadRef)
  return thread?.run ?? refuse('not_found', "There's no such run on this machine.")
}

export async function requireGoingRunOfBridge(ctx: QueryCtx, ref: RunRef): Promise<Doc<'runs'>> {
  const run = await requireRunOfBridge(ctx, ref)
  return run.endedAt === undefined ? run : refuse('conflict', 'This run has ended.')
}
