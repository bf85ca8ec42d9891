import type { Doc } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { findPerson } from '../people/people'
import { SIGN_IN_PREFIX, workingSignIn } from '../people/signIns'
import { hashSecret } from '../secrets'
import { refuse } from './refuse'

export const AGENT_KEY_PREFIX = 'vra_'
export const RUN_TOKEN_PREFIX = 'vrj_'

export type PersonCredential =
  { kind: 'session'; person: Doc<'people'> } | { kind: 'signIn'; person: Doc<'people'>; signIn: Doc<'signIns'> }
export type AgentCredential = { kind: 'agentKey'; member: Doc<'members'>; key: Doc<'agentKeys'> }
export type RunCredential = { kind: 'runToken'; joined: Doc<'joinedRuns'> }
export type Credential = PersonCredential | AgentCredential | RunCredential

/** A watch ends on `forbidden` in every client; over HTTP the same credential is `unauthenticated`. */
export type DeadKeyCode = 'unauthenticated' | 'forbidden'

export async function sessionCredential(ctx: QueryCtx): Promise<Credential> {
  const identity = await ctx.auth.getUserIdentity()
  const person = identity && (await findPerson(ctx, identity.tokenIdentifier))
  return { kind: 'session', person: person ?? refuse('unauthenticated', 'Sign in first.') }
}

export async function keyCredential(ctx: QueryCtx, secret: string, deadCode: DeadKeyCode): Promise<Credential> {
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

export async function agentCredential(ctx: QueryCtx, secret: string): Promise<AgentCredential | null> {
  const key = await ctx.db
    .query('agentKeys')
    .withIndex('by_hash', (q) => q.eq('hash', hashSecret(secret)))
    .first()
  if (!key || key.revokedAt !== undefined) return null
  const agent = await ctx.db.get(key.agentId)
  const member = agent && (await ctx.db.get(agent.memberId))
  return member && member.removedAt === undefined ? { kind: 'agentKey', member, key } : null
}
