import { isRecord } from '@varlo/protocol/isRecord'
import { LOCAL_MCP_EVENT_DESCRIPTORS } from '@varlo/protocol/mcp/eventDescriptors'
import { parseArguments, readDuration, readEventName, readMaxAge, readMaxEvents } from '@varlo/protocol/mcp/eventParams'
import { EventsProtocolError, invalidParams, MCP_EVENTS_ERROR } from '@varlo/protocol/mcp/events'
import { parseEv1Seq } from '@varlo/protocol/mcp/remoteCursors'
import { NOT_CACHED } from '@varlo/protocol/mcp/revisions'
import { wellFormed } from '@varlo/protocol/wellFormed'
import { internal } from '../../_generated/api'
import { OFFERED_EVENTS } from '../connectors/tables'
import { accepted } from '../http/answers'
import { isAgentAddress } from '../outbound/addressRules'
import { seal } from '../secrets'
import type { McpCall, Params } from './caller'
import type { AskedStream } from './streamAccess'

export const DELIVERY_MODES = ['poll', 'webhook']

const MAX_RUNS = 50
// Longer than any id or secret, and short enough to be passed on.
const MAX_TEXT_LENGTH = 200

export function listEvents() {
  const offered = LOCAL_MCP_EVENT_DESCRIPTORS.filter(({ name }) => OFFERED_EVENTS.some((other) => other === name))
  return { ...NOT_CACHED, events: offered.map((descriptor) => ({ ...descriptor, delivery: DELIVERY_MODES })) }
}

export async function pollEvents({ ctx, key, params }: McpCall): Promise<unknown> {
  const asked = { key, stream: readStream(params), ...readStart(params), maxEvents: readMaxEvents(params) }
  return accepted(await ctx.runQuery(internal.mcpCalls.poll, asked))
}

export async function subscribe({ ctx, key, params }: McpCall): Promise<unknown> {
  const asked = { key, stream: readStream(params) }
  const terms = { ...readStart(params), ttlMs: readDuration(params, 'ttlMs') }
  const { url, secret } = readDelivery(params)
  const callback = { url, sealedSecret: seal(typeof secret === 'string' ? shortened(secret) : '') }
  // Whoever may not subscribe must not be able to make the room call an address either.
  accepted(await ctx.runQuery(internal.mcpCalls.checkStream, asked))
  const complaint: string | null = await ctx.runAction(internal.callbacks.challenge, callback)
  if (complaint) throw invalidParams(complaint)
  return accepted(await ctx.runMutation(internal.mcpCalls.subscribe, { ...asked, ...terms, ...callback }))
}

export async function unsubscribe({ ctx, key, params }: McpCall): Promise<unknown> {
  const asked = { key, stream: readStream(params), url: readDelivery(params).url }
  return accepted(await ctx.runMutation(internal.mcpCalls.unsubscribe, asked))
}

function readStream(params: Params): AskedStream {
  const name = readEventName(params, OFFERED_EVENTS)
  const { teamId, channelId, runIds } = parseArguments(name, params.arguments)
  if (runIds && runIds.length > MAX_RUNS) throw invalidParams(`Name at most ${MAX_RUNS} runs.`)
  return {
    name,
    teamId: teamId && shortened(teamId),
    channelId: channelId && shortened(channelId),
    runIds: runIds?.map(shortened),
  }
}

function readStart(params: Params): { cursor?: number; since?: number } {
  const maxAgeMs = readMaxAge(params)
  const given = params.cursor ?? undefined
  if (given === undefined) return { since: maxAgeMs ? Math.max(0, Math.floor(Date.now() - maxAgeMs)) : undefined }
  const cursor = typeof given === 'string' ? parseEv1Seq(given) : undefined
  if (cursor === undefined) throw invalidParams('cursor must be null or "ev1:<number>", as an earlier answer gave it.')
  return { cursor }
}

function readDelivery({ delivery }: Params): { url: string; secret: unknown } {
  if (!isRecord(delivery)) throw invalidParams('delivery must be an object.')
  const { mode = 'webhook', url, secret } = delivery
  if (mode !== 'webhook') {
    const data = { feature: 'deliveryMode', value: mode }
    throw new EventsProtocolError(MCP_EVENTS_ERROR.UNSUPPORTED, 'delivery.mode must be "webhook".', data)
  }
  if (typeof url !== 'string' || !isAgentAddress(url)) throw invalidParams('delivery.url must be an https address.')
  return { url: wellFormed(url), secret }
}

function shortened(text: string): string {
  return wellFormed(text.slice(0, MAX_TEXT_LENGTH))
}
