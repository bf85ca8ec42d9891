import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalMutation } from './_generated/server'
import { MINUTE_MS } from './lib/durations'
import { account, recordPerson } from './model/people/people'
import { type MadeSignIn, makeSignIn } from './model/people/signIns'
import { hashSecret, newSecret } from './model/secrets'

const NONCE_LIFE_MS = 15 * MINUTE_MS

export const start = internalMutation({
  args: {},
  handler: async (ctx): Promise<string> => {
    const nonce = newSecret()
    const expiresAt = Date.now() + NONCE_LIFE_MS
    const nonceId = await ctx.db.insert('cliNonces', { hash: hashSecret(nonce), expiresAt })
    await ctx.scheduler.runAt(expiresAt, internal.cliSignIn.forget, { nonceId })
    return nonce
  },
})

/** Null for a nonce that is unknown, used or too old. */
export const finish = internalMutation({
  args: { nonce: v.string(), name: v.string(), account },
  handler: async (ctx, { nonce, name, account }): Promise<MadeSignIn | null> => {
    const kept = await ctx.db
      .query('cliNonces')
      .withIndex('by_hash', (q) => q.eq('hash', hashSecret(nonce)))
      .first()
    if (!kept || kept.expiresAt <= Date.now()) return null
    await ctx.db.delete(kept._id)
    return makeSignIn(ctx, await recordPerson(ctx, account), name)
  },
})

export const forget = internalMutation({
  args: { nonceId: v.id('cliNonces') },
  handler: async (ctx, { nonceId }): Promise<void> => {
    if (await ctx.db.get(nonceId)) await ctx.db.delete(nonceId)
  },
})
