import { isRecord } from '@varlo/protocol/isRecord'
import { CLIENT_INFO_META_KEY } from '@varlo/protocol/mcp/revisions'
import { decodeProtectedHeader, jwtVerify } from 'jose'
import { internal } from '../../_generated/api'
import type { ActionCtx } from '../../_generated/server'
import { SECOND_MS } from '../../lib/durations'
import { AGENT_KEY_PREFIX, type Bearer } from '../functions/credentials'
import { refuse } from '../functions/refuse'
import { accountOf, issuerKeys, textClaim } from '../http/issuer'
import { siteUrl } from '../http/site'

export type Params = Record<string, unknown>

export interface McpCall {
  ctx: ActionCtx
  key: Bearer
  params: Params
}

export function mcpAddress(): string {
  return `${siteUrl()}/mcp`
}

/** Without one, only agent keys are taken. */
export function connectorIssuer(): string | undefined {
  return process.env.CONNECTOR_ISSUER || undefined
}

/** An agent key as it is, or the connector that an access token stands for. */
export async function bearerOfToken(ctx: ActionCtx, token: string, params: Params): Promise<Bearer> {
  if (token.startsWith(AGENT_KEY_PREFIX)) return token
  const issuer = connectorIssuer() ?? refuse('unauthenticated', 'Send an agent key as "authorization: Bearer".')
  const keys = await issuerKeys(issuer, keyIdOf(token))
  // Without the audience, a token that the person gave to any other service would open the room.
  const checks = { issuer, audience: mcpAddress(), requiredClaims: ['sub', 'exp', 'iat'] }
  const { payload } = await jwtVerify(token, keys, checks).catch(refuseToken)
  const clientId = textClaim(payload.client_id) || textClaim(payload.azp) || refuseToken()
  const label = textClaim(payload.client_name) || clientName(params) || clientId
  const visit = { account: accountOf(payload), clientId, label, issuedAt: (payload.iat ?? 0) * SECOND_MS }
  return { connectorId: (await ctx.runMutation(internal.mcpCalls.visit, visit)) ?? refuseToken() }
}

function keyIdOf(token: string): string | undefined {
  try {
    return decodeProtectedHeader(token).kid
  } catch {
    return refuseToken()
  }
}

function clientName({ clientInfo, _meta }: Params): string | undefined {
  const info = clientInfo ?? (isRecord(_meta) && _meta[CLIENT_INFO_META_KEY])
  return isRecord(info) ? textClaim(info.name)?.trim() : undefined
}

function refuseToken(): never {
  return refuse('unauthenticated', "This sign-in can't be used. Sign in again.")
}
