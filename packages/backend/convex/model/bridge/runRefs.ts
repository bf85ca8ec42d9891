import { type ObjectType, v } from 'convex/values'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { refuse } from '../functions/refuse'
import { voiceOf } from '../machines/voice'
import { getRow } from '../rows'
import { findTerminalOn } from '../terminals/terminals'
import { findThreadOn } from '../threads/threads'
import { requireLivePairing } from './pairings'

/** How a bridge names one of its runs. */
export const runRef = { token: v.string(), terminalRef: v.optional(v.string()), threadRef: v.optional(v.string()) }

type RunRef = ObjectType<typeof runRef>

export async function requireRunOfBridge(
  ctx: MutationCtx,
  { token, terminalRef, threadRef }: RunRef,
): Promise<Doc<'runs'>> {
  const { machineId } = await requireLivePairing(ctx, token)
  const terminal = terminalRef === undefined ? null : await findTerminalOn(ctx, machineId, terminalRef)
  if (terminal) {
    const isFromMachine = terminal.localRef !== undefined || terminal.inVud === 'tab'
    return withVoice(ctx, await getRow(ctx, terminal.runId), isFromMachine)
  }
  const thread = threadRef === undefined ? null : await findThreadOn(ctx, machineId, threadRef)
  if (!thread) refuse('not_found', "There's no such run on this machine.")
  return withVoice(ctx, thread.run, thread.startSeq === undefined)
}

export async function requireGoingRunOfBridge(ctx: MutationCtx, ref: RunRef): Promise<Doc<'runs'>> {
  const run = await requireRunOfBridge(ctx, ref)
  return run.endedAt === undefined ? run : refuse('conflict', 'This run has ended.')
}

/** What was shared from a team's machine itself before such machines had a voice would go on speaking as a person. */
async function withVoice(ctx: MutationCtx, run: Doc<'runs'>, isFromMachine: boolean): Promise<Doc<'runs'>> {
  if (!isFromMachine || run.voice || !run.machineId) return run
  const voice = await voiceOf(ctx, await getRow(ctx, run.machineId))
  if (voice) await ctx.db.patch(run._id, { voice })
  return { ...run, voice }
}
