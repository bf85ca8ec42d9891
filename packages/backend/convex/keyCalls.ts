import { v } from 'convex/values'
import { internalMutation, internalQuery, type QueryCtx } from './_generated/server'
import { requireFunction } from './model/functions/catalogue'
import { type Bearer, keyCredential, vBearer } from './model/functions/credentials'
import { noteUse, useNoteDueAt } from './model/functions/keyUse'
import { refuseWhatTheDatabaseDid } from './model/functions/limits'
import { answeringRefusals } from './model/functions/refuse'
import { callFunction } from './model/functions/roomFunction'
import { REGISTRY } from './registry'

// Arguments travel as JSON text: Convex refuses some field names that a caller may well send.
const call = { key: vBearer, fn: v.string(), argsJson: v.string() }

type Call = { key: Bearer; fn: string; argsJson: string }

/** A query can't note that its key was used, so it says from when on that is due. */
export const read = internalQuery({
  args: call,
  handler: async (ctx, call): Promise<{ answer: unknown; useNoteDueAt?: number }> => ({
    answer: await callByName(ctx, call),
    useNoteDueAt: await useNoteDueAt(ctx, call.key),
  }),
})

export const write = internalMutation({
  args: call,
  handler: async (ctx, call): Promise<unknown> => {
    await noteUse(ctx, call.key)
    return callByName(ctx, call)
  },
})

function callByName(ctx: QueryCtx, { key, fn, argsJson }: Call): Promise<unknown> {
  return answeringRefusals(ctx, async (ctx) => {
    const credential = await keyCredential(ctx, key, 'unauthenticated')
    return callFunction(ctx, requireFunction(REGISTRY, fn), credential, JSON.parse(argsJson))
  }).catch(refuseWhatTheDatabaseDid)
}
