import { numberOf, recordOf, textOf } from '@varlo/protocol/foreignValues'
import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { getHeader, type HeaderRecord, verifyStandardWebhook } from '@varlo/protocol/node/webhookSignatures'
import { cursorOf, type RemoteEvent, readRemoteEvent } from './remoteEvent'
import type { McpWebhookReplayGuard } from './replayGuard'

const MAX_GAP_CURSOR_BYTES = 16_384
const STATUS_OF_REFUSAL = { duplicate: 200, busy: 503, too_old: 410, replayed_before_floor: 410 }

export type DeliveryKind = 'event' | 'gap' | 'terminated'

export interface TerminationError {
  code?: number
  message?: string
  data?: unknown
}

/** When one of these fails, the sender is asked to try again. */
export interface WebhookHook {
  /** In order of preference. It is asked at every delivery, since secrets change. */
  secrets(): string[]
  replay: McpWebhookReplayGuard
  onEvent(event: RemoteEvent, subscriptionId?: string): unknown
  onGap?(cursor: string | null, subscriptionId?: string): unknown
  onTerminated?(error: TerminationError | undefined, subscriptionId?: string): unknown
  /** The place to save: the guard's state holds the delivery by now. */
  onAccepted?(kind: DeliveryKind): unknown
}

/** The status is the sender's signal whether to try again. The reason is never sent. */
export interface DeliveryOutcome {
  status: number
  reason?: string
  body?: object
}

type Content = Record<string, unknown>

/** A delivery is handled before it is recorded, so the hook gets it at least once. */
export async function handleMcpWebhookDelivery(
  hook: WebhookHook,
  headers: HeaderRecord,
  body: string,
): Promise<DeliveryOutcome> {
  const verified = verifyStandardWebhook(hook.secrets(), headers, body)
  if (!verified.ok) return { status: verified.stale ? 410 : 401, reason: verified.reason }
  const content = parseJson(body)
  if (content === undefined) return malformed('Webhook body is not valid JSON.')
  if (!isRecord(content)) return malformed('Webhook body must be a JSON object.')
  if (content.type === 'verification') {
    const challenge = textOf(content.challenge)
    return challenge
      ? { status: 200, body: { challenge } }
      : malformed('Verification challenge must be a non-empty string.')
  }
  const { id, timestampSec } = verified
  const refusal = hook.replay.begin(id, timestampSec)
  if (refusal) return { status: STATUS_OF_REFUSAL[refusal], reason: refusal === 'busy' ? 'in_progress' : refusal }
  try {
    const kind = await dispatch(hook, content, getHeader(headers, 'x-mcp-subscription-id'))
    if (typeof kind !== 'string') return kind
    await hook.replay.commitWith(id, timestampSec, () => hook.onAccepted?.(kind))
    return { status: 200 }
  } catch {
    return { status: 503, reason: 'handler_failed' }
  } finally {
    hook.replay.abort(id)
  }
}

async function dispatch(
  hook: WebhookHook,
  content: Content,
  subscriptionId?: string,
): Promise<DeliveryKind | DeliveryOutcome> {
  const { type } = content
  if (type === 'gap') {
    const cursor = cursorOf(content.cursor)
    await hook.onGap?.(
      typeof cursor === 'string' && Buffer.byteLength(cursor) <= MAX_GAP_CURSOR_BYTES ? cursor : null,
      subscriptionId,
    )
    return type
  }
  if (type === 'terminated') {
    const error = recordOf(content.error)
    await hook.onTerminated?.(
      error && { code: numberOf(error.code), message: textOf(error.message), data: error.data },
      subscriptionId,
    )
    return type
  }
  if (typeof type === 'string') return malformed(`Unknown webhook envelope type: ${type}`)
  const event = readRemoteEvent(content)
  if (!event) return malformed('EventOccurrence must include non-empty eventId and name.')
  await hook.onEvent(event, subscriptionId)
  return 'event'
}

function malformed(reason: string): DeliveryOutcome {
  return { status: 400, reason }
}
