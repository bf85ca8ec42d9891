import type { PaginationOptions, PaginationResult } from 'convex/server'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import type { MemberName } from '../members/memberRefs'
import type { Viewer } from '../runs/viewer'
import { seal, unseal } from '../secrets'
import { readEnd } from './plainText'
import { asksForSecret, masked } from './secretPrompts'

const PROMPT_CHARS = 400
// A prompt that echoes lies one chunk further back with every key.
const PROMPT_CHUNKS = 256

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
  const entry = { ...input, at: Date.now(), kind: 'typed', data: '', sealed: seal(data) } as const
  const inputId = await ctx.db.insert('terminalInputs', entry)
  await ctx.scheduler.runAfter(0, internal.terminals.judgeInput, { inputId })
}

export async function logReply(ctx: MutationCtx, input: Input): Promise<void> {
  await ctx.db.insert('terminalInputs', { ...input, at: Date.now(), kind: 'reply' })
}

/** Reads only output from before the key, which nothing changes any more. */
export async function judgeTyped(ctx: MutationCtx, inputId: Id<'terminalInputs'>): Promise<void> {
  const input = await ctx.db.get(inputId)
  if (input?.sealed === undefined) return
  const typed = unseal(input.sealed)
  await ctx.db.patch(inputId, { data: (await mayBeSecret(ctx, input)) ? masked(typed) : typed, sealed: undefined })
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

async function mayBeSecret(ctx: QueryCtx, { terminalId, _creationTime: typedAt }: Doc<'terminalInputs'>) {
  const chunks = () => ctx.db.query('terminalChunks')
  const last = await chunks()
    .withIndex('by_terminal', (q) => q.eq('terminalId', terminalId).lt('_creationTime', typedAt))
    .order('desc')
    .first()
  if (last) return asksForSecret((await readEnd(ctx, terminalId, PROMPT_CHARS, PROMPT_CHUNKS, last.seq)).text)
  // Either nothing had been printed, or a flood has pushed it out since and we can't tell.
  const oldest = await chunks()
    .withIndex('by_terminal_seq', (q) => q.eq('terminalId', terminalId))
    .first()
  return oldest !== null && oldest.seq > 1
}
