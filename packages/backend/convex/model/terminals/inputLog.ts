import type { PaginationOptions, PaginationResult } from 'convex/server'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import type { MemberName } from '../members/memberRefs'
import type { Viewer } from '../runs/viewer'
import { seal, unseal } from '../secrets'
import { PromptReader } from './promptReader'
import { masked } from './secretPrompts'

// Judging each key by itself would cost more than the key.
const JUDGE_AFTER_MS = 1000
// Should a judgement ever have failed, later keys get one all the same.
const JUDGED_WITHIN_MS = 60_000
const MOST_JUDGED = 100

type Input = Pick<Doc<'terminalInputs'>, 'terminalId' | 'by' | 'data' | 'suggestedBy'>

export interface InputLogEntry {
  at: number
  by: MemberName
  data: string
  kind: 'typed' | 'reply'
  suggestedBy?: MemberName
}

/**
 * The whole team reads the log, so what was typed at a password prompt is masked. But a key that read the output would
 * conflict with every new line of it: the entry waits, sealed, for `judgeTyped`.
 */
export async function logTyped(ctx: MutationCtx, { data, ...input }: Input): Promise<void> {
  const at = Date.now()
  const last = await inputsOf(ctx, input.terminalId).order('desc').first()
  const inputId = await ctx.db.insert('terminalInputs', { ...input, at, kind: 'typed', data: '', sealed: seal(data) })
  // One that waits takes this one along.
  if (last?.sealed !== undefined && at < last.at + JUDGED_WITHIN_MS) return
  await ctx.scheduler.runAfter(JUDGE_AFTER_MS, internal.terminals.judgeInput, { inputId })
}

export async function logReply(ctx: MutationCtx, input: Input): Promise<void> {
  await ctx.db.insert('terminalInputs', { ...input, at: Date.now(), kind: 'reply' })
}

/** Judges this input and what was typed since. */
export async function judgeTyped(ctx: MutationCtx, inputId: Id<'terminalInputs'>): Promise<void> {
  const first = await ctx.db.get(inputId)
  if (!first) return
  const { terminalId, _creationTime: since } = first
  const inputs = await ctx.db
    .query('terminalInputs')
    .withIndex('by_terminal', (q) => q.eq('terminalId', terminalId).gte('_creationTime', since))
    .take(MOST_JUDGED + 1)
  const prompts = new PromptReader(ctx, terminalId)
  for (const { _id, sealed, _creationTime: typedAt } of inputs.slice(0, MOST_JUDGED)) {
    if (sealed === undefined) continue
    const typed = unseal(sealed)
    const isSecret = await prompts.mayAskForSecret(typedAt)
    await ctx.db.patch(_id, { data: isSecret ? masked(typed) : typed, sealed: undefined })
  }
  const next = inputs[MOST_JUDGED]
  if (next) await ctx.scheduler.runAfter(0, internal.terminals.judgeInput, { inputId: next._id })
}

export async function inputLogPage(
  ctx: QueryCtx,
  viewer: Viewer,
  terminalId: Id<'terminals'>,
  paginationOpts: PaginationOptions,
): Promise<PaginationResult<InputLogEntry>> {
  const result = await inputsOf(ctx, terminalId).order('desc').paginate(paginationOpts)
  const judged = result.page.filter(({ sealed }) => sealed === undefined)
  const entries = judged.map(async ({ at, by, data, kind, suggestedBy }) => ({
    at,
    by: await viewer.memberRef(by),
    data,
    kind,
    suggestedBy: suggestedBy && (await viewer.memberRef(suggestedBy)),
  }))
  return { ...result, page: await Promise.all(entries) }
}

export function inputsOf(ctx: QueryCtx, terminalId: Id<'terminals'>) {
  return ctx.db.query('terminalInputs').withIndex('by_terminal', (q) => q.eq('terminalId', terminalId))
}
