import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { requireSecureUrl, withoutTrailingSlashes } from '../../client/addresses'
import { readSavedConfig } from '../../config'
import { usageError } from '../../errors'
import { parseDurationMs } from '../../events/durations'
import { McpRemoteEventsClient } from '../../remoteEvents/remoteClient'
import type { CommandContext } from '../context'

export interface Endpoint {
  url?: string
  token?: string
}

/** The endpoint may be anybody's, so the saved sign-in or key is never sent to it. */
export async function resolveRemoteMcpClient({ env, fetch }: CommandContext, given: Endpoint) {
  const ofRoom = (base = '') => base && `${withoutTrailingSlashes(base)}/mcp`
  const url = (given.url ?? env.VARLO_MCP_URL) || ofRoom(env.VARLO_URL ?? (await readSavedConfig(env)).url)
  if (!url) {
    throw usageError(
      'Pass --url <mcpUrl> (such as https://example.convex.site/mcp), set VARLO_MCP_URL, or sign in with `varlo login`.',
    )
  }
  requireSecureUrl(parseHttpUrl(url, '--url'))
  return new McpRemoteEventsClient({ url, token: given.token ?? env.VARLO_MCP_TOKEN, fetch })
}

export function parseHttpUrl(text: string, option: string): string {
  if (!URL.canParse(text)) throw usageError(`${option} must be a valid HTTP(S) URL, got "${text}".`)
  if (['http:', 'https:'].includes(new URL(text).protocol)) return text
  throw usageError(`${option} must start with http:// or https://.`)
}

export function parseJsonObjectArg(text: string | undefined, option: string): object | undefined {
  if (text === undefined) return undefined
  const value = parseJson(text)
  if (isRecord(value)) return value
  throw usageError(`${option} must be a JSON object.`)
}

export function parsePositiveDuration(text: string | undefined, option: string): number | undefined {
  if (text === undefined) return undefined
  const ms = parseDurationMs(text)
  if (ms) return ms
  throw usageError(`${option} must be a positive duration like "30s", "5m", or "1h".`)
}

export function parsePort(text = '0'): number {
  if (/^\d+$/.test(text) && Number(text) <= 65_535) return Number(text)
  throw usageError('--port must be an integer between 0 and 65535.')
}
