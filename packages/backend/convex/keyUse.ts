import { v } from 'convex/values'
import { internalMutation, internalQuery } from './_generated/server'
import { markSeen } from './model/agents/deliveries'
import { agentCredential, keyCredential, vBearer } from './model/functions/credentials'
import { noteUse as noteUseOf } from './model/functions/keyUse'
import { answeringRefusals } from './model/functions/refuse'

// Apart from `keyCalls.ts`, because a hosted room loads a function's whole module for each run.

export const checkKey = internalQuery({
  args: { key: v.string() },
  handler: (ctx, { key }): Promise<unknown> =>
    answeringRefusals(ctx, async () => (await keyCredential(ctx, key, 'unauthenticated')).kind),
})

export const noteUse = internalMutation({
  args: { key: vBearer },
  handler: (ctx, { key }): Promise<void> => noteUseOf(ctx, key),
})

export const noteRead = internalMutation({
  args: { key: vBearer, messageIds: v.array(v.string()), runIds: v.array(v.string()) },
  handler: async (ctx, { key, ...read }): Promise<void> => {
    const credential = await agentCredential(ctx, key)
    if (credential) await markSeen(ctx, credential.member, read)
  },
})
