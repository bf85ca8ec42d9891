import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { MINUTE_MS } from '../../lib/durations'
import { logActivity } from '../activity/activity'
import { requireAgentAddress, sealToken } from '../agents/addresses'
import { requireAddressee, requireManagedAgent } from '../agents/agents'
import { updateReach } from '../agents/reach'
import { refuse } from '../functions/refuse'
import { getRow } from '../rows'
import { findWebhook } from '../webhooks/webhooks'
import { type Endpoint, findEndpoint, gatewayOf } from './endpoints'
import type { CardReading, Credential, Version } from './tables'

// A reading or check that has no outcome by then died with the room.
const GIVE_UP_MS = MINUTE_MS
const HEADER_NAME = /^[\w!#$%&'*+.^`|~-]{1,100}$/
const OWN_HEADERS = /^(host|connection|upgrade|expect|transfer-encoding|content-.*|a2a-version)$/i
const UNREAD = { cancel: 'unknown', protocol: { speaks: '1.0', declared: '1.0' } } as const

type Member = Doc<'members'>
type Connecting = { agentId: Id<'agents'>; cardUrl: string; credential?: Credential }

export async function connectEndpoint(ctx: MutationCtx, caller: Member, wanted: Connecting): Promise<void> {
  const { agentId } = wanted
  const agent = await requireAddressee(ctx, caller, agentId)
  const cardUrl = requireAgentAddress(wanted.cardUrl)
  const credential = wanted.credential && storedCredential(caller, wanted.credential)
  if (await findWebhook(ctx, agentId)) refuse('conflict', 'Remove its webhook first.')
  const earlier = await findEndpoint(ctx, agentId)
  await logActivity(ctx, caller, 'agent.endpoint_set', agent._id)
  if (earlier) {
    await changeAddress(ctx, earlier, cardUrl)
    return ctx.db.patch(earlier._id, { credential })
  }
  const endpointId = await ctx.db.insert('a2aEndpoints', {
    ...{ teamId: agent.teamId, agentId, memberId: agent._id, cardUrl, credential, ...UNREAD },
    ...{ status: 'checking', reading: 0, wasReady: false, sendWork: 'team' },
  })
  await readCardAnew(ctx, await getRow(ctx, endpointId))
}

export async function requireManagedEndpoint(ctx: QueryCtx, caller: Member, agentId: Id<'agents'>): Promise<Endpoint> {
  const agent = await requireManagedAgent(ctx, caller, agentId)
  return (await findEndpoint(ctx, agentId)) ?? refuse('not_found', `${agent.name} has no A2A endpoint.`)
}

/** The token stays only on the same host, or whoever may change the address could have it sent to themselves. */
export async function changeAddress(ctx: MutationCtx, endpoint: Endpoint, cardUrl: string): Promise<void> {
  const isSameHost = new URL(cardUrl).origin === new URL(endpoint.cardUrl).origin
  await ctx.db.patch(endpoint._id, {
    ...{ cardUrl, endpointUrl: undefined, card: undefined, connection: undefined, ...UNREAD },
    credential: isSameHost ? endpoint.credential : undefined,
  })
  await readCardAnew(ctx, { ...endpoint, cardUrl })
}

export async function readCardAnew(ctx: MutationCtx, { _id: endpointId, cardUrl, reading: last }: Endpoint) {
  const reading = last + 1
  await ctx.db.patch(endpointId, { status: 'checking', reading, error: undefined })
  await ctx.scheduler.runAfter(0, internal.gateways.readCard, { endpointId, reading, cardUrl })
  const outcome = 'Reading the Agent Card was interrupted.'
  await ctx.scheduler.runAfter(GIVE_UP_MS, internal.a2aJobs.takeCard, { endpointId, reading, outcome })
}

/** `outcome` is the card, or the sentence that says why there is none. */
export async function keepCard(ctx: MutationCtx, endpoint: Endpoint, outcome: CardReading | string): Promise<void> {
  if (typeof outcome === 'string') return ctx.db.patch(endpoint._id, { status: 'failed', error: outcome })
  const { card, endpointUrl, tenant, declared } = outcome
  const protocol = { declared, speaks: declared }
  await ctx.db.patch(endpoint._id, { status: 'ready', wasReady: true, card, endpointUrl, tenant, ...UNREAD, protocol })
  await bindToken(ctx, endpoint, new URL(endpointUrl).origin)
  await updateReach(ctx, endpoint.memberId)
}

export async function setToken(ctx: MutationCtx, caller: Member, endpoint: Endpoint, typed: Credential): Promise<void> {
  const { endpointUrl, status, error } = endpoint
  await ctx.db.patch(endpoint._id, {
    credential: { ...storedCredential(caller, typed), origin: endpointUrl && new URL(endpointUrl).origin },
    connection: undefined,
    error: status === 'ready' ? undefined : error,
  })
}

export async function beginCheck(ctx: MutationCtx, caller: Member, endpoint: Endpoint): Promise<void> {
  const gateway = gatewayOf(endpoint) ?? refuse('conflict', 'Read the Agent Card first.')
  const check = { endpointId: endpoint._id, at: Date.now() }
  await ctx.db.patch(endpoint._id, { connection: { status: 'checking', by: caller._id, at: check.at } })
  await ctx.scheduler.runAfter(0, internal.gateways.check, { ...check, gateway })
  const interrupted = { status: 'failed', summary: 'The check was interrupted.' } as const
  await ctx.scheduler.runAfter(GIVE_UP_MS, internal.a2aJobs.takeCheck, { ...check, ...interrupted })
}

export async function noteVersion(ctx: MutationCtx, endpoint: Endpoint | null, speaks: Version | undefined) {
  if (!endpoint || !speaks || endpoint.protocol.speaks === speaks) return
  await ctx.db.patch(endpoint._id, { protocol: { ...endpoint.protocol, speaks } })
}

/** Any path of the same host may hold a card, or lead on to one, that names someone else's endpoint. */
async function bindToken(ctx: MutationCtx, { _id: endpointId, credential }: Endpoint, origin: string): Promise<void> {
  if (!credential || credential.origin === origin) return
  if (!credential.origin) return ctx.db.patch(endpointId, { credential: { ...credential, origin } })
  const error = 'Its Agent Card now names an endpoint on another host, so its token was deleted.'
  await ctx.db.patch(endpointId, { credential: undefined, connection: undefined, error })
}

function storedCredential(caller: Member, credential: Credential) {
  const headerName = credential.kind === 'header' ? credential.name.trim() : undefined
  if (headerName === '') refuse('invalid', 'Name the header.')
  if (headerName && (!HEADER_NAME.test(headerName) || OWN_HEADERS.test(headerName))) {
    refuse('invalid', "A token can't be sent in a header of that name.")
  }
  const { sealed: sealedSecret, hint } = sealToken(credential.secret, "Paste the gateway's token.")
  return { headerName, sealedSecret, hint, setBy: caller._id, setAt: Date.now() }
}
