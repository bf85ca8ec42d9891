import { type Infer, v } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { findPerson } from '../people/people'
import { SIGN_IN_PREFIX, workingSignIn } from '../people/signIns'
import { hashSecret } from '../secrets'
import { refuse } from './refuse'

export const AGENT_KEY_PREFIX = 'vra_'
export const RUN_TOKEN_PREFIX = 'vrj_'

export type PersonCredential =
  { kind: 'session'; person: Doc<'people'> } | { kind: 'signIn'; person: Doc<'people'>; signIn: Doc<'signIns'> }
/** An approved connector counts as a key. */
export type AgentCredential = { kind: 'agentKey'; member: Doc<'members'>; key: Grant }
type Grant = { _id: Id<'agentKeys'> | Id<'connectors'>; name: string; scopes: string[] }
export type RunCredential = { kind: 'runToken'; joined: Doc<'joinedRuns'> }
export type Credential = PersonCredential | AgentCredential | RunCredential

/** A secret, or a connector whose token `/mcp` has checked. No public function may take the second. */
export const vBearer = v.union(v.string(), v.object({ connectorId: v.id('connectors') }))
export type Bearer = Infer<typeof vBearer>

/** A watch ends on `forbidden` in every client; over HTTP the same credential is `unauthenticated`. */
export type DeadKeyCode = 'unauthenticated' | 'forbidden'

export async function sessionCredential(ctx: QueryCtx): Promise<Credential> {
  const identity = await ctx.auth.getUserIdentity()
  const person = identity && (await findPerson(ctx, identity.tokenIdentifier))
  return { kind: 'session', person: person ?? refuse('unauthenticated', 'Sign in first.') }
}

export async function keyCredential(ctx: QueryCtx, secret: Bearer, deadCode: DeadKeyCode): Promise<Credential> {
  if (typeof secret !== 'string') return connectorCredential(ctx, secret.connectorId)
  if (secret.startsWith(RUN_TOKEN_PREFIX)) return runCredential(ctx, secret)
  if (secret.startsWith(SIGN_IN_PREFIX)) {
    return (await signInCredential(ctx, secret)) ?? refuse(deadCode, 'This sign-in no longer works.')
  }
  return (await agentCredential(ctx, secret)) ?? refuse(deadCode, 'This key no longer works.')
}

async function runCredential(ctx: QueryCtx, token: string): Promise<RunCredential> {
  const joined = await ctx.db
    .query('joinedRuns')
    .withIndex('by_token', (q) => q.eq('tokenHash', hashSecret(token)))
    .first()
  if (joined && joined.endedAt === undefined) return { kind: 'runToken', joined }
  return refuse('unauthenticated', joined?.endedWhy ?? 'This run left the room.')
}

async function signInCredential(ctx: QueryCtx, token: string): Promise<PersonCredential | null> {
  const signIn = await workingSignIn(ctx, token)
  const person = signIn && (await ctx.db.get(signIn.personId))
  return signIn && person && { kind: 'signIn', person, signIn }
}

async function connectorCredential(ctx: QueryCtx, connectorId: Id<'connectors'>): Promise<AgentCredential> {
  const credential = await grantedCredential(ctx, connectorId)
  if (credential) return credential
  const connector = await ctx.db.get(connectorId)
  if (connector?.status === 'pending') {
    refuse('forbidden', 'This connection waits for approval. Approve it in Varlo Roda, under Settings, Agents.')
  }
  return refuse('forbidden', 'This connection has ended. Remove it under Settings, Agents, and sign in again.')
}

export async function agentCredential(ctx: QueryCtx, secret: Bearer): Promise<AgentCredential | null> {
  if (typeof secret !== 'string') return grantedCredential(ctx, secret.connectorId)
  const key = await ctx.db
    .query('agentKeys')
    .withIndex('by_hash', (q) => q.eq('hash', hashSecret(secret)))
    .first()
  return key && credentialOf(ctx, key)
}

/** Null once the key or connector no longer works. */
export async function grantedCredential(ctx: QueryCtx, id: Grant['_id']): Promise<AgentCredential | null> {
  const row = await ctx.db.get(id)
  return row && credentialOf(ctx, row)
}

async function credentialOf(ctx: QueryCtx, row: Doc<'agentKeys' | 'connectors'>): Promise<AgentCredential | null> {
  const [name, endedAt] = 'label' in row ? [row.label, row.removedAt] : [row.name, row.revokedAt]
  const agent = endedAt === undefined && row.agentId ? await ctx.db.get(row.agentId) : null
  const member = agent && (await ctx.db.get(agent.memberId))
  if (!member || member.removedAt !== undefined) return null
  return { kind: 'agentKey', member, key: { _id: row._id, name, scopes: row.scopes ?? [] } }
}
