import { v } from 'convex/values'
import { internalMutation, internalQuery, type QueryCtx } from './_generated/server'
import { requireFunction } from './model/functions/catalogue'
import { type Bearer, keyCredential, vBearer } from './model/functions/credentials'
import { refuseWhatTheDatabaseDid } from './model/functions/limits'
import { answeringRefusals } from './model/functions/refuse'
import { callFunction } from './model/functions/roomFunction'
import { REGISTRY } from './registry'

// Arguments travel as JSON text: Convex refuses some field names that a caller may well send.
const call = { key: vBearer, fn: v.string(), argsJson: v.string() }

type Call = { key: Bearer; fn: string; argsJson: string }

export const read = internalQuery({ args: call, handler: callByName })

export const write = internalMutation({ args: call, handler: callByName })

function callByName(ctx: QueryCtx, { key, fn, argsJson }: Call): Promise<unknown> {
  return answeringRefusals(ctx, async (ctx) => {
    const credential = await keyCredential(ctx, key, 'unauthenticated')
    return callFunction(ctx, requireFunction(REGISTRY, fn), credential, JSON.parse(argsJson))
  }).catch(refuseWhatTheDatabaseDid)
}
