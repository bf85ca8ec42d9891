import { v } from 'convex/values'
import { openQuery, refuse } from './model/functions'
import { requireFunction } from './model/functions/catalogue'
import { keyCredential } from './model/functions/credentials'
import { callFunction } from './model/functions/roomFunction'
import { REGISTRY } from './registry'

/** Watches any query by name. The credential is read in the same run, so revoking it ends the watch. */
export const query = openQuery({
  args: { key: v.string(), fn: v.string(), args: v.record(v.string(), v.any()) },
  handler: async (ctx, { key, fn, args }): Promise<unknown> => {
    const credential = await keyCredential(ctx, key, 'forbidden')
    const roomFunction = requireFunction(REGISTRY, fn)
    if (roomFunction.kind !== 'query') refuse('invalid', `${fn} is no query, so it can't be watched.`)
    return callFunction(ctx, roomFunction, credential, args)
  },
})
