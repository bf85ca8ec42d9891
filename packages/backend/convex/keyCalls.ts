import { v } from 'convex/values'
import { internalMutation, internalQuery, type QueryCtx } from './_generated/server'
import { markSeen } from './model/agents/deliveries'
import { noteKeyUse } from './model/agents/keys'
import { requireFunction } from './model/functions/catalogue'
import { agentCredential, type Bearer, keyCredential, vBearer } from './model/functions/credentials'
import { refuseWhatTheDatabaseDid } from './model/functions/limits'
import { answeringRefusals } from './model/functions/refuse'
import { callFunction } from './model/functions/roomFunction'
import { noteSignInUse, workingSignIn } from './model/people/signIns'
import { REGISTRY } from './registry'

// Arguments travel as JSON text: Convex refuses some field names that a caller may well send.
const call = { key: vBearer, fn: v.string(), argsJson: v.string() }

type Call = { key: Bearer; fn: string; argsJson: string }

export const read = internalQuery({ args: call, handler: callByName })

export const write = internalMutation({ args: call, handler: callByName })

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

function callByName(ctx: QueryCtx, { key, fn, argsJson }: Call): Promise<unknown> {
  return answeringRefusals(ctx, async (ctx) => {
    const credential = await keyCredential(ctx, key, 'unauthenticated')
    return callFunction(ctx, requireFunction(REGISTRY, fn), credential, JSON.parse(argsJson))
  }).catch(refuseWhatTheDatabaseDid)
}
