import { v } from 'convex/values'
import { internalMutation, internalQuery } from './_generated/server'
import { markSeen } from './model/agents/deliveries'
import { noteKeyUse } from './model/agents/keys'
import { agentCredential, keyCredential, vBearer } from './model/functions/credentials'
import { answeringRefusals } from './model/functions/refuse'
import { noteSignInUse, workingSignIn } from './model/people/signIns'

// Apart from `keyCalls.ts`, because a hosted room loads a function's whole module for each run.

export const checkKey = internalQuery({
  args: { key: v.string() },
  handler: (ctx, { key }): Promise<unknown> =>
    answeringRefusals(ctx, async () => (await keyCredential(ctx, key, 'unauthenticated')).kind),
})

export const noteUse = internalMutation({
  args: { key: v.string() },
  handler: async (ctx, { key }): Promise<void> => {
    const signIn = await workingSignIn(ctx, key)
    if (signIn) return noteSignInUse(ctx, signIn._id)
    const agent = await agentCredential(ctx, key)
    if (agent) await noteKeyUse(ctx, agent)
  },
})

export const noteRead = internalMutation({
  args: { key: vBearer, messageIds: v.array(v.string()), runIds: v.array(v.string()) },
  handler: async (ctx, { key, ...read }): Promise<void> => {
    const credential = await agentCredential(ctx, key)
    if (credential) await markSeen(ctx, credential.member, read)
  },
})
