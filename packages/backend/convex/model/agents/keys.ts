import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import type { Scope } from '../../lib/scopes'
import { logActivity } from '../activity/activity'
import { endSubscriptionsOf } from '../connectors/ending'
import { requireName } from '../functions/checks'
import { AGENT_KEY_PREFIX } from '../functions/credentials'
import { refuse } from '../functions/refuse'
import { hashSecret, newSecret, SHOWN_PREFIX_LENGTH } from '../secrets'
import { requireOwnAgent } from './agents'
import { MAX_KEYS } from './heldScopes'
import { endWhatKeysAllowed } from './narrowing'
import { updateReach } from './reach'

export type AgentKey = { keyId: Id<'agentKeys'> } & Pick<
  Doc<'agentKeys'>,
  'name' | 'prefix' | 'scopes' | 'createdAt' | 'revokedAt'
>

type NewKey = { agentId: Id<'agents'>; name: string; scopes: Scope[] }

export async function listKeys(ctx: QueryCtx, agentId: Id<'agents'>): Promise<AgentKey[]> {
  const keys = await ctx.db
    .query('agentKeys')
    .withIndex('by_agent', (q) => q.eq('agentId', agentId))
    .take(MAX_KEYS)
  return keys.map(({ _id, name, prefix, scopes, createdAt, revokedAt }) => ({
    keyId: _id,
    name,
    prefix,
    scopes,
    createdAt,
    revokedAt,
  }))
}

export async function makeKey(ctx: MutationCtx, caller: Doc<'members'>, { agentId, name: typed, scopes }: NewKey) {
  const agent = await requireOwnAgent(ctx, caller, agentId)
  const name = requireName(typed, 'Give the key a name.')
  if (scopes.length === 0) refuse('invalid', 'Give the key at least one scope.')
  if ((await listKeys(ctx, agentId)).length >= MAX_KEYS) refuse('conflict', `${agent.name} can't have more keys.`)
  const secret = newSecret(AGENT_KEY_PREFIX)
  const keyId = await ctx.db.insert('agentKeys', {
    agentId,
    name,
    prefix: secret.slice(0, SHOWN_PREFIX_LENGTH),
    hash: hashSecret(secret),
    scopes: [...new Set(scopes)],
    createdAt: Date.now(),
  })
  await updateReach(ctx, agent._id)
  await logActivity(ctx, caller, 'agent.key_created', agent._id)
  return { keyId, secret }
}

export async function changeScopes(ctx: MutationCtx, caller: Doc<'members'>, keyId: Id<'agentKeys'>, scopes: Scope[]) {
  const { key, agent } = await requireOwnKey(ctx, caller, keyId)
  if (key.revokedAt !== undefined) refuse('conflict', 'This key was revoked. Make a new one.')
  await ctx.db.patch(keyId, { scopes: [...new Set(scopes)] })
  if (!scopes.includes('zozu.read')) await endSubscriptionsOf(ctx, agent._id, 'This key lacks zozu.read.', keyId)
  const lost = key.scopes.filter((scope) => !scopes.includes(scope))
  await endWhatKeysAllowed(ctx, agent, lost)
}

export async function endKey(ctx: MutationCtx, caller: Doc<'members'>, keyId: Id<'agentKeys'>): Promise<void> {
  const { key, agent } = await requireOwnKey(ctx, caller, keyId)
  if (key.revokedAt !== undefined) return
  await ctx.db.patch(keyId, { revokedAt: Date.now() })
  await endSubscriptionsOf(ctx, agent._id, 'This key no longer works.', keyId)
  await endWhatKeysAllowed(ctx, agent, key.scopes)
  await updateReach(ctx, agent._id)
  await logActivity(ctx, caller, 'agent.key_revoked', agent._id)
}

async function requireOwnKey(ctx: QueryCtx, caller: Doc<'members'>, keyId: Id<'agentKeys'>) {
  const key = (await ctx.db.get(keyId)) ?? refuse('not_found', "There's no such agent in this team.")
  return { key, agent: await requireOwnAgent(ctx, caller, key.agentId) }
}
