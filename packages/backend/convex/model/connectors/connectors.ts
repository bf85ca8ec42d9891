/*
 * Keeps the connections between a person's outside clients and the agents they act as. A first
 * visit records a `pending` row, `approveConnector` gives it an agent and scopes, and the row
 * later becomes `ended` when the agent leaves its team or gets `removedAt` when its owner
 * disconnects it. Removed rows are kept, because `connectorOfVisit` compares the age of a token
 * with them.
 */
import { wellFormed } from '@varlo/protocol/wellFormed'
import { type Infer, v } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import type { Scope } from '../../lib/scopes'
import { addAgent } from '../agents/agents'
import { endWhatKeysAllowed } from '../agents/narrowing'
import { updateReach } from '../agents/reach'
import { refuse } from '../functions/refuse'
import { accountableFor, getMember } from '../members/members'
import { account, findPerson, recordPerson } from '../people/people'
import { getRow } from '../rows'
import { endSubscriptionsOf } from './ending'

/**
 * Per person, counting the connections that haven't been removed.
 */
const MAX_CONNECTORS = 100
const MAX_LABEL_LENGTH = 80

/** What a connector's access token says, once its signature has been checked. */
export const vVisit = v.object({ account, clientId: v.string(), label: v.string(), issuedAt: v.number() })

type Shown = 'label' | 'clientId' | 'status' | 'createdAt' | 'lastSeenAt' | 'why'

export interface Connector extends Pick<Doc<'connectors'>, Shown> {
  connectorId: Id<'connectors'>
  agent?: { agentId: Id<'agents'>; name: string }
}

type Approval = { connectorId: Id<'connectors'>; name: string; scopes: Scope[] }

/** The connector behind a token; a first visit records it as waiting. Null for a token from before its removal. */
export async function connectorOfVisit(
  ctx: MutationCtx,
  visit: Infer<typeof vVisit>,
): Promise<Id<'connectors'> | null> {
  const { clientId, issuedAt } = visit
  // An access token may say less of its person than the room knows.
  const personId = (await findPerson(ctx, visit.account.authId))?._id ?? (await recordPerson(ctx, visit.account))
  // Two rows are enough: a new one is inserted only once the newest has been removed, so at most
  // the newest is live and the one before holds the last removal.
  const [newest, before] = await ctx.db
    .query('connectors')
    .withIndex('by_client', (q) => q.eq('personId', personId).eq('clientId', clientId))
    .order('desc')
    .take(2)
  // Suppose a connection was removed at 5,000 and then recorded anew. A token issued at 4,900 is
  // still turned away, one from 5,100 passes. Without any earlier row the bound is 0.
  if (issuedAt <= (newest?.removedAt ?? before?.removedAt ?? 0)) return null
  const now = Date.now()
  if (newest && newest.removedAt === undefined) {
    // Written at most once a minute, so frequent visits don't each cost a write.
    if (now - newest.lastSeenAt >= MINUTE_MS) await ctx.db.patch(newest._id, { lastSeenAt: now })
    return newest._id
  }
  // Only a new connection can hit the limit; known ones returned above. This too gives null.
  if ((await connectorsOf(ctx, personId)).length >= MAX_CONNECTORS) return null
  // Cutting by length can split a surrogate pair, so `wellFormed` has to come after `slice`.
  const label = wellFormed(visit.label.trim().slice(0, MAX_LABEL_LENGTH))
  return ctx.db.insert('connectors', { personId, clientId, label, status: 'pending', createdAt: now, lastSeenAt: now })
}

export async function listConnectors(ctx: QueryCtx, personId: Id<'people'>): Promise<Connector[]> {
  return Promise.all(
    (await connectorsOf(ctx, personId)).map(async (connector) => {
      const { _id: connectorId, label, clientId, status, createdAt, lastSeenAt, why, agentId } = connector
      const agent = agentId && { agentId, name: (await memberOf(ctx, agentId)).name }
      return { connectorId, label, clientId, status, createdAt, lastSeenAt, why, agent }
    }),
  )
}

export async function approveConnector(ctx: MutationCtx, caller: Doc<'members'>, approval: Approval) {
  const { connectorId, name, scopes } = approval
  const { status, removedAt } = await requireOwn(ctx, caller.personId, connectorId)
  // A connection is approved once. A second approval would add another agent and replace the first
  // on the row.
  if (status !== 'pending' || removedAt !== undefined) refuse('conflict', "This connection isn't waiting any more.")
  if (scopes.length === 0) refuse('invalid', 'Give the connection at least one scope.')
  const agentId = await addAgent(ctx, caller, { name, connection: 'mcp' })
  // Repeated scopes are stored once. The reach is updated after this, when agent and scopes are on
  // the row.
  await ctx.db.patch(connectorId, { status: 'approved', agentId, scopes: [...new Set(scopes)] })
  await updateReach(ctx, (await memberOf(ctx, agentId))._id)
  return agentId
}

export async function removeConnector(ctx: MutationCtx, personId: Id<'people'>, connectorId: Id<'connectors'>) {
  const { agentId, removedAt, scopes = [] } = await requireOwn(ctx, personId, connectorId)
  if (removedAt !== undefined) return
  // Marks the row rather than deleting it: without `removedAt` to compare with, an old token would
  // be recorded as a new connection.
  await ctx.db.patch(connectorId, { removedAt: Date.now() })
  // A connection that was never approved has no agent, so there is nothing more to end.
  if (!agentId) return
  const agent = await memberOf(ctx, agentId)
  const { _id: memberId } = agent
  await endSubscriptionsOf(ctx, memberId, 'This connection was disconnected.', connectorId)
  await endWhatKeysAllowed(ctx, agent, scopes)
  await updateReach(ctx, memberId)
}

/** For an agent that is no longer in its team. */
export async function endConnectionsOf(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  const { agentId } = member
  if (!agentId) return
  const [adder, team] = [await accountableFor(ctx, member), await getRow(ctx, member.teamId)]
  // If whoever answers for the agent is still a member, the agent itself was removed; otherwise
  // that person left. The text is shown with the connection and, with a full stop added, given as
  // the reason for ending subscriptions.
  const why =
    adder.removedAt === undefined ? `${member.name} was removed from ${team.name}` : `${adder.name} left ${team.name}`
  const connector = await ctx.db
    .query('connectors')
    .withIndex('by_agent', (q) => q.eq('agentId', agentId))
    .first()
  // `removedAt` stays unset, so the ended connection remains in its owner's list with the reason,
  // and visits still find it. Subscriptions end even if no connector belongs to the agent.
  if (connector) await ctx.db.patch(connector._id, { status: 'ended', why })
  await endSubscriptionsOf(ctx, member._id, `${why}.`)
}

function connectorsOf(ctx: QueryCtx, personId: Id<'people'>): Promise<Doc<'connectors'>[]> {
  return ctx.db
    .query('connectors')
    .withIndex('by_person', (q) => q.eq('personId', personId).eq('removedAt', undefined))
    .order('desc')
    .take(MAX_CONNECTORS)
}

/**
 * Someone else's connection gets the same answer as one that doesn't exist, so a caller can't tell
 * the two apart.
 */
async function requireOwn(ctx: QueryCtx, personId: Id<'people'> | undefined, connectorId: Id<'connectors'>) {
  const connector = await ctx.db.get(connectorId)
  return connector && connector.personId === personId ? connector : refuse('not_found', "There's no such connection.")
}

/**
 * An agent's id isn't its member's id: the agent row points to the member that reach and
 * subscriptions are keyed by.
 */
async function memberOf(ctx: QueryCtx, agentId: Id<'agents'>): Promise<Doc<'members'>> {
  return getMember(ctx, (await getRow(ctx, agentId)).memberId)
}
