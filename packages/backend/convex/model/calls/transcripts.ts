import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { DAY_MS } from '../../lib/durations'
import { refuse } from '../functions/refuse'
import { type MemberRef, memberReader } from '../members/memberRefs'
import { takeFitting } from '../rows'
import { isInCall } from './calls'

export const TRANSCRIPT_LIFE_MS = 30 * DAY_MS
const MAX_LINES_AT_ONCE = 200
const MAX_LINE_LENGTH = 2_000
const MAX_LINES_SHOWN = 8_000
const DELETED_AT_ONCE = 500

export interface CallTranscript {
  deleted: boolean
  keptUntil?: number
  lines: { speaker: MemberRef; at: number; text: string }[]
}

export async function addLines(
  ctx: MutationCtx,
  agent: Doc<'members'>,
  call: Doc<'calls'>,
  lines: { memberId: Id<'members'>; text: string; at?: number }[],
): Promise<void> {
  if (!(await isInCall(ctx, agent._id, call._id))) refuse('conflict', 'Join the call before you transcribe it.')
  if (lines.length < 1 || lines.length > MAX_LINES_AT_ONCE) refuse('invalid', `Pass 1 to ${MAX_LINES_AT_ONCE} lines.`)
  const now = Date.now()
  for (const { memberId, text, at = now } of lines) {
    if (!call.everyone.includes(memberId)) refuse('invalid', "A line's speaker is someone who joined the call.")
    if (!text.trim() || text.length > MAX_LINE_LENGTH) {
      refuse('invalid', `A line has 1 to ${MAX_LINE_LENGTH} characters.`)
    }
    if (!Number.isFinite(at)) refuse('invalid', "A line's time is in milliseconds since the epoch.")
  }
  for (const { at = now, ...line } of lines) {
    // The agent's clock may be off.
    await ctx.db.insert('transcriptLines', {
      callId: call._id,
      ...line,
      at: Math.min(Math.max(at, call.startedAt), now),
    })
  }
  if (!call.transcript) await ctx.db.patch(call._id, { transcript: 'kept' })
}

export async function showTranscript(ctx: QueryCtx, call: Doc<'calls'>): Promise<CallTranscript> {
  if (call.transcript === 'deleted') return { deleted: true, lines: [] }
  const readMember = memberReader(ctx)
  const lines = await takeFitting(linesOf(ctx, call._id), MAX_LINES_SHOWN)
  return {
    deleted: false,
    keptUntil: call.endedAt && call.endedAt + TRANSCRIPT_LIFE_MS,
    lines: await Promise.all(
      lines.map(async ({ memberId, at, text }) => ({ speaker: await readMember(memberId), at, text })),
    ),
  }
}

export async function deleteLines(ctx: MutationCtx, callId: Id<'calls'>): Promise<void> {
  await ctx.db.patch(callId, { transcript: 'deleted' })
  const lines = await linesOf(ctx, callId).take(DELETED_AT_ONCE)
  for (const line of lines) await ctx.db.delete(line._id)
  if (lines.length === DELETED_AT_ONCE) await ctx.scheduler.runAfter(0, internal.callJobs.deleteTranscript, { callId })
}

function linesOf(ctx: QueryCtx, callId: Id<'calls'>) {
  return ctx.db.query('transcriptLines').withIndex('by_call_at', (q) => q.eq('callId', callId))
}
