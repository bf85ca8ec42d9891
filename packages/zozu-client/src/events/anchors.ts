import { MESSAGE_EVENT } from '@varlo/protocol/mcp/events'
import { v } from 'convex/values'
import type { ZozuClient } from '../client/zozuClient'
import { hasCode, ZozuApiError } from '../errors'
import { formatCursor } from './cursors'
import { type AddressedAlert, bySeq, vMessageAlerts } from './occurrences'
import { ALERTS_PER_PAGE } from './poll'
import { invalid } from './streamErrors'
import type { EventStreamSpec } from './streamSpec'

const MAX_SCAN_PAGES = 200

const vMessage = v.object({
  messageId: v.string(),
  channelId: v.string(),
  postedAt: v.number(),
  seq: v.optional(v.number()),
  replyTo: v.optional(v.string()),
  threadOf: v.optional(v.object({ messageId: v.string() })),
})

interface Asking {
  channelId?: string
  teamId?: string
  signal?: AbortSignal
}

/**
 * Turns the messages that a spec names into a cursor, a channel and a thread's root. `stopped` words the failure when
 * the signal fires meanwhile.
 */
export async function resolveAnchors(
  client: ZozuClient,
  given: EventStreamSpec,
  signal?: AbortSignal,
  stopped?: (doing: string) => Error,
): Promise<EventStreamSpec> {
  const { afterMessageId, ...spec } = given
  const { teamId, filter } = spec
  const failedAt = (option: string) => (error: unknown) =>
    Promise.reject(signal?.aborted && stopped ? stopped(`resolving ${option}`) : error)
  if (afterMessageId !== undefined) {
    const asked = { messageId: afterMessageId, channelId: spec.channelId, teamId, signal }
    const anchor = await resolveAfterMessageAnchor(client, asked).catch(failedAt(`--after-message ${afterMessageId}`))
    spec.channelId = anchor.channelId
    spec.after = anchor.cursor
    spec.skipMessageIds = new Set([afterMessageId.trim(), anchor.anchorMessageId])
  }
  const threadId = filter?.threadId
  if (threadId === undefined || spec.threadResolved) return spec
  const channelSource = given.channelId ? '--channel' : '--after-message'
  const asked = { threadId, channelId: spec.channelId, channelSource, teamId, signal }
  const { rootMessageId, channelId } = await resolveThreadFilter(client, asked).catch(failedAt(`--thread ${threadId}`))
  return { ...spec, channelId, filter: { ...filter, threadId: rootMessageId }, threadResolved: true }
}

/** The cursor just before the first alert that came after a message, so that a wait started late misses no answer. */
export async function resolveAfterMessageAnchor(client: ZozuClient, asking: Asking & { messageId: string }) {
  const { teamId, signal } = asking
  const messageId = asking.messageId.trim()
  if (!messageId) throw invalid('afterMessageId must be a non-empty messageId.')
  const anchor = (await findMessage(client, messageId, asking)) ?? notVisible(`Message ${messageId}`)
  const { channelId, messageId: anchorMessageId } = anchor
  if (asking.channelId && asking.channelId !== channelId) {
    throw invalid(`--channel ${asking.channelId} does not match message ${messageId}'s channel (${channelId}).`)
  }
  const at = (position: number) => ({ channelId, cursor: formatCursor(MESSAGE_EVENT, position), anchorMessageId })
  const alerts = (choice: object) => client.look('messages.addressed', { teamId, ...choice }, vMessageAlerts, signal)

  // An alert's time won't do: it may share the anchor's millisecond, or have been made late for an earlier message.
  async function isAfterAnchor(alert: AddressedAlert): Promise<boolean> {
    if (alert.channelId !== channelId || alert.messageId === anchorMessageId) return false
    if (anchor.seq === undefined) return true
    const message = await findMessage(client, alert.messageId, asking)
    return message !== null && (message.seq ?? Number.POSITIVE_INFINITY) > anchor.seq
  }

  // Asked first, so that it can't lie past an answer that comes during the scan.
  let position = (await alerts({ limit: 1 }))[0]?.seq ?? 0
  for (let pages = 0; pages < MAX_SCAN_PAGES; pages++) {
    const start = pages === 0 ? { since: anchor.postedAt } : { after: position }
    const page = bySeq(await alerts({ ...start, limit: ALERTS_PER_PAGE }))
    for (const alert of page) if (await isAfterAnchor(alert)) return at(alert.seq - 1)
    position = page.at(-1)?.seq ?? position
    if (page.length < ALERTS_PER_PAGE) break
  }
  return at(position)
}

export async function resolveThreadFilter(
  client: ZozuClient,
  asking: Asking & { threadId: string; channelSource?: string },
) {
  const { channelId: wanted, channelSource = '--channel' } = asking
  const threadId = asking.threadId.trim()
  if (!threadId) throw invalid('threadId must be a non-empty messageId.')
  const message = (await findMessage(client, threadId, asking)) ?? notVisible(`Thread message ${threadId}`)
  const { channelId } = message
  if (wanted && wanted !== channelId) {
    throw invalid(
      `--thread ${threadId} belongs to channel ${channelId}, which does not match ${channelSource} (${wanted}).`,
    )
  }
  return { rootMessageId: message.replyTo || message.threadOf?.messageId || message.messageId, channelId }
}

function findMessage(client: ZozuClient, messageId: string, { teamId, signal }: Asking) {
  return client
    .look('messages.get', { teamId, messageId }, v.union(vMessage, v.null()), signal)
    .catch((error) => (hasCode(error, 'not_found') ? null : Promise.reject(error)))
}

function notVisible(what: string): never {
  throw new ZozuApiError('not_found', 404, `${what} was not found or is not visible.`)
}
