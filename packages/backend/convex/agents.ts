import { oneOf } from '@varlo/protocol/shapes'
import { v } from 'convex/values'
import type { Id } from './_generated/dataModel'
import { SCOPE_IDS } from './lib/scopes'
import { addAgent, requireAgent } from './model/agents/agents'
import { type AgentKey, changeScopes, endKey, listKeys, makeKey } from './model/agents/keys'
import { connection } from './model/agents/tables'
import { teamMutation, teamQuery } from './model/functions'
import { character } from './model/members/tables'

const agentId = v.id('agents')
const keyId = v.id('agentKeys')
const scopes = v.array(oneOf(...SCOPE_IDS))

export const add = teamMutation({
  scope: 'people.invite',
  description: 'Add an agent to the team, and get its agentId. You answer for it, and it can do at most what you can.',
  args: { name: v.string(), connection, character: v.optional(character) },
  help: { name: 'At most 24 characters.', character: 'Its look, such as {"body":"watch","color":"teal"}.' },
  handler: (ctx, agent): Promise<Id<'agents'>> => addAgent(ctx, ctx.caller, agent),
})

export const keys = teamQuery({
  scope: 'zozu.read',
  description: "An agent's keys with their scopes, oldest first, revoked ones included. Never a secret.",
  args: { agentId },
  handler: async (ctx, { agentId }): Promise<AgentKey[]> => {
    await requireAgent(ctx, ctx.caller, agentId)
    return listKeys(ctx, agentId)
  },
})

export const createKey = teamMutation({
  scope: 'people.invite',
  description: 'Make a key for an agent that you added. Its secret is shown this once.',
  args: { agentId, name: v.string(), scopes },
  handler: (ctx, key): Promise<{ keyId: Id<'agentKeys'>; secret: string }> => makeKey(ctx, ctx.caller, key),
})

export const setKeyScopes = teamMutation({
  scope: 'people.invite',
  description: 'Replace the scopes of a key of an agent that you added. They hold from its next call.',
  args: { keyId, scopes },
  handler: (ctx, { keyId, scopes }): Promise<void> => changeScopes(ctx, ctx.caller, keyId, scopes),
})

export const revokeKey = teamMutation({
  scope: 'people.invite',
  description: 'Revoke a key of an agent that you added. Calls and watches made with it end at once.',
  args: { keyId },
  handler: (ctx, { keyId }): Promise<void> => endKey(ctx, ctx.caller, keyId),
})
