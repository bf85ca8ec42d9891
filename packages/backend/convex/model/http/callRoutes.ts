import { isRecord } from '@varlo/protocol/isRecord'
import { internal } from '../../_generated/api'
import type { Id } from '../../_generated/dataModel'
import type { ActionCtx } from '../../_generated/server'
import { hasMentionSign } from '../../lib/mentionTokens'
import { readIn } from '../agents/deliveries'
import { catalogue, type Registry } from '../functions/catalogue'
import { AGENT_KEY_PREFIX, type Bearer } from '../functions/credentials'
import { refuse } from '../functions/refuse'
import { accepted, bearerOf, jsonRoute, readJsonBody } from './answers'

// At three bytes each this stays within what a function may be passed. More would fail as a fault, and be tried again.
const MAX_ARGUMENT_CHARS = 5_000_000

export function callRoute(registry: Registry) {
  return jsonRoute(async (ctx, request) => {
    const key = bearerOf(request)
    const { fn, args = {}, isLook } = await readJsonBody(request)
    if (typeof fn !== 'string' || !isRecord(args)) refuse('invalid', 'Send fn as a text and args as an object.')
    const result = await callAs(ctx, registry, key, fn, args, isLook === true)
    return { ok: true, result, note: await noteOn(ctx, fn, args, result) }
  })
}

/**
 * Runs a function for a caller outside the window. A refusal is thrown. An agent has seen the messages that it reads, but
 * not those of a look: its program may leave most of them out.
 */
export async function callAs(
  ctx: ActionCtx,
  registry: Registry,
  key: Bearer,
  fn: string,
  args: object,
  isLook = false,
) {
  const call = { key, fn, argsJson: JSON.stringify(args) }
  if (call.argsJson.length > MAX_ARGUMENT_CHARS)
    refuse('too_large', 'These arguments are too large. Upload long text as a file.')
  if (registry.get(fn)?.kind === 'mutation')
    return accepted<unknown>(await ctx.runMutation(internal.keyCalls.write, call))
  const { answer, useNoteDueAt } = await ctx.runQuery(internal.keyCalls.read, call)
  // Also when it was refused: its agent has the key, though perhaps not the scope.
  if (useNoteDueAt !== undefined && useNoteDueAt <= Date.now())
    await ifPossible(ctx.runMutation(internal.keyUse.noteUse, { key }))
  const result = accepted(answer)
  const isOfAgent = typeof key !== 'string' || key.startsWith(AGENT_KEY_PREFIX)
  const read = readIn(isOfAgent && !isLook ? result : undefined)
  if (read.messageIds.length + read.runIds.length > 0)
    await ifPossible(ctx.runMutation(internal.keyUse.noteRead, { key, ...read }))
  return result
}

/** A full disk takes no notes, but whoever only reads can go on. The next call notes the same. */
async function ifPossible(noting: Promise<unknown>): Promise<void> {
  await noting.catch(() => {})
}

/** What a caller outside the window should know of a call that worked. Never fails, or the caller would post again. */
export async function noteOn(ctx: ActionCtx, fn: string, args: Record<string, unknown>, result: unknown) {
  if (fn !== 'messages.post' || !hasMentionSign(String(args.body))) return undefined
  const noting = ctx.runQuery(internal.messageJobs.noteOnPost, { messageId: result as Id<'messages'> })
  return (await noting.catch(() => undefined)) ?? undefined
}

export function catalogueRoute(registry: Registry) {
  return jsonRoute(async (ctx, request) => {
    accepted(await ctx.runQuery(internal.keyUse.checkKey, { key: bearerOf(request) }))
    return { functions: catalogue(registry) }
  })
}
