import { isRecord } from '@varlo/protocol/isRecord'
import {
  EventsProtocolError,
  invalidParams,
  MCP_EVENTS_ERROR,
  MCP_EVENTS_EXTENSION,
  METHOD_NOT_FOUND,
} from '@varlo/protocol/mcp/events'
import { discovery, HANDSHAKE_REVISIONS, SERVER_INFO } from '@varlo/protocol/mcp/revisions'
import { isRefusal, refusalReason } from '@varlo/protocol/refusals'
import { internal } from '../../_generated/api'
import { type ActionCtx, httpAction } from '../../_generated/server'
import type { Registry } from '../functions/catalogue'
import { requireWithinLimits } from '../functions/limits'
import { ANY_ORIGIN, accepted, bearerOf, json, jsonRoute, UNFORESEEN } from '../http/answers'
import { siteUrl } from '../http/site'
import { bearerOfToken, connectorIssuer, type McpCall, mcpAddress } from './caller'
import { DELIVERY_MODES, listEvents, pollEvents, subscribe, unsubscribe } from './eventMethods'
import { callTool, listTools } from './toolMethods'

export const METADATA_PATH = '/.well-known/oauth-protected-resource'

const PARSE_ERROR = -32700
const INVALID_REQUEST = -32600
const CAPABILITIES = { tools: {}, extensions: { [MCP_EVENTS_EXTENSION]: { delivery: DELIVERY_MODES } } }

const ERROR_BY_REFUSAL: Record<string, number> = {
  invalid: MCP_EVENTS_ERROR.INVALID_PARAMS,
  too_large: MCP_EVENTS_ERROR.INVALID_PARAMS,
  not_found: MCP_EVENTS_ERROR.NOT_FOUND,
  forbidden: MCP_EVENTS_ERROR.FORBIDDEN,
  unauthenticated: MCP_EVENTS_ERROR.FORBIDDEN,
}

export const metadataRoute = jsonRoute(async () => {
  const issuer = connectorIssuer()
  return { resource: mcpAddress(), authorization_servers: issuer ? [issuer] : [] }
})

/** There is no session, and so no stream to open or to end. */
export const postOnlyRoute = httpAction(
  async () => new Response(null, { status: 405, headers: { ...ANY_ORIGIN, allow: 'POST' } }),
)

/** One JSON-RPC request, one JSON answer. */
export function mcpRoute(registry: Registry) {
  return httpAction(async (ctx, request) => {
    const message: unknown = await request.json().catch(() => undefined)
    const id = isRecord(message) && ['string', 'number'].includes(typeof message.id) ? message.id : null
    try {
      const result = await answer(ctx, registry, bearerOf(request), message)
      return result
        ? json(200, { jsonrpc: '2.0', id, result })
        : new Response(null, { status: 202, headers: ANY_ORIGIN })
    } catch (error) {
      return failure(id, error)
    }
  })
}

/** Nothing for a notification. */
async function answer(ctx: ActionCtx, registry: Registry, token: string, message: unknown): Promise<unknown> {
  const { id, method, params: given = {} } = isRecord(message) ? message : ({} as Record<string, unknown>)
  const params = isRecord(given) ? given : {}
  const key = await bearerOfToken(ctx, token, params)
  const granted: unknown = await ctx.runQuery(internal.mcpCalls.scopes, { key })
  // A connector that waits for approval may shake hands, or its assistant would call the sign-in failed.
  if (isRefusal(granted) && granted.refused.code === 'unauthenticated') accepted(granted)
  if (message === undefined) throw new EventsProtocolError(PARSE_ERROR, 'Send JSON.')
  if (typeof method !== 'string') throw new EventsProtocolError(INVALID_REQUEST, 'Send one JSON-RPC request.')
  if (id === undefined) return undefined
  requireWithinLimits(given)
  if (params !== given) throw invalidParams('params must be a JSON object.')
  switch (method) {
    case 'initialize': {
      const protocolVersion = HANDSHAKE_REVISIONS.find((known) => known === params.protocolVersion)
      return {
        protocolVersion: protocolVersion ?? HANDSHAKE_REVISIONS[0],
        serverInfo: SERVER_INFO,
        capabilities: CAPABILITIES,
      }
    }
    case 'server/discover':
      return discovery(CAPABILITIES)
    case 'ping':
      return {}
    case 'tools/list':
      return listTools(registry, Array.isArray(granted) ? granted : undefined)
    default:
      return work(registry, method, { ctx, key, params })
  }
}

function work(registry: Registry, method: string, call: McpCall): unknown {
  if (method === 'tools/call') return callTool(registry, call)
  if (method === 'events/list') return listEvents()
  if (method === 'events/poll') return pollEvents(call)
  if (method === 'events/subscribe') return subscribe(call)
  if (method === 'events/unsubscribe') return unsubscribe(call)
  throw new EventsProtocolError(METHOD_NOT_FOUND, 'Method not found')
}

function failure(id: unknown, error: unknown): Response {
  if (error instanceof EventsProtocolError) {
    const isUnreadable = error.code === PARSE_ERROR || error.code === INVALID_REQUEST
    return json(isUnreadable ? 400 : 200, { jsonrpc: '2.0', id, error })
  }
  const reason = refusalReason(error)
  if (!reason) console.error(error)
  const { code, message } = reason ?? UNFORESEEN
  const body = {
    jsonrpc: '2.0',
    id,
    error: { code: ERROR_BY_REFUSAL[code] ?? MCP_EVENTS_ERROR.INTERNAL_ERROR, message },
  }
  if (code !== 'unauthenticated') return json(200, body)
  return json(401, body, {
    'www-authenticate': `Bearer resource_metadata="${siteUrl()}${METADATA_PATH}"`,
    'access-control-expose-headers': 'www-authenticate',
  })
}
