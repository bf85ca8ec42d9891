import { isRecord } from '@varlo/protocol/isRecord'
import { isRefusal, refusalError, refusalReason } from '@varlo/protocol/refusals'
import { type ActionCtx, httpAction } from '../../_generated/server'
import { requireWithinLimits } from '../functions/limits'
import { REFUSAL_STATUS, refuse } from '../functions/refuse'

const STATUS_BY_CODE: Record<string, number> = REFUSAL_STATUS
export const UNFORESEEN = { code: 'internal', message: 'Something went wrong in the room. Try again.' }

/** The window's origin is no web site, and no route relies on cookies. */
export const ANY_ORIGIN = { 'access-control-allow-origin': '*' }

export const preflight = httpAction(async () => {
  const headers = {
    ...ANY_ORIGIN,
    'access-control-allow-methods': 'GET, POST, OPTIONS',
    'access-control-allow-headers': 'authorization, content-type, mcp-protocol-version, mcp-method, mcp-name',
    'access-control-max-age': '86400',
  }
  return new Response(null, { status: 204, headers })
})

/** A route that answers with what `handle` gives as JSON, or with the status and words of its refusal. */
export function jsonRoute(handle: (ctx: ActionCtx, request: Request) => Promise<unknown>) {
  return httpAction(async (ctx, request) => {
    try {
      return json(200, await handle(ctx, request))
    } catch (error) {
      const reason = refusalReason(error)
      if (!reason) console.error(error)
      const { code, message } = reason ?? UNFORESEEN
      return json(STATUS_BY_CODE[code] ?? 500, { ok: false, error: { code, message } })
    }
  })
}

/** Over HTTP every refusal is a failure, also one that a function gives as its own result. */
export function accepted<Result>(answer: Result): Result {
  if (isRefusal(answer)) throw refusalError(answer)
  return answer
}

export async function readJsonBody(request: Request): Promise<Record<string, unknown>> {
  const body: unknown = await request.json().catch(() => undefined)
  requireWithinLimits(body)
  return isRecord(body) ? body : refuse('invalid', 'Send a JSON object.')
}

export function bearerOf(request: Request): string {
  const key = /^Bearer +(\S+)$/i.exec(request.headers.get('authorization') ?? '')?.[1]
  return key ?? refuse('unauthenticated', 'Send a key or a sign-in token as "authorization: Bearer".')
}

export function json(status: number, body: unknown, more: Record<string, string> = {}): Response {
  const headers = { ...ANY_ORIGIN, ...more, 'content-type': 'application/json', 'cache-control': 'no-store' }
  return new Response(JSON.stringify(body), { status, headers })
}
