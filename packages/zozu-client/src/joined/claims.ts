import {
  agentShells,
  answerHint,
  formatRunMessages,
  type RunMessageHow,
  vRunDelivery,
  withOwnMark,
} from '@varlo/protocol'
import { type Infer, v } from 'convex/values'
import type { Fetch } from '../client/requests'
import { ZozuClient } from '../client/zozuClient'
import { hasCode, type ZozuApiError } from '../errors'
import type { JoinedSession } from './sessionFiles'

const shells = agentShells(process.platform)
export const ANSWER_HINT = answerHint('varlo', { shells })
export const PAIR_ANSWER_HINT = answerHint('varlo', { shells, inPair: true })
// The room packs a claim so that it leaves this much free for the hint and the blank line before it.
const HINT_RESERVE = Math.max(ANSWER_HINT.length, PAIR_ANSWER_HINT.length) + 2
// A lost connection may never fail by itself, and whoever asks would be deaf from then on.
const ANSWER_MS = 30_000

const vTake = v.object({
  claimId: v.optional(v.union(v.string(), v.null())),
  messages: v.array(vRunDelivery.omit('deliveryId', 'files')),
  waiting: v.number(),
})

export type Take = Infer<typeof vTake>

export function runClient({ url, token }: Pick<JoinedSession, 'url' | 'token'>, fetch?: Fetch): ZozuClient {
  return new ZozuClient({ url, key: token, fetch })
}

/** The run's token has stopped working: it left, was stopped or lost its heartbeat, or its sign-in was revoked. */
export function runEnded(error: unknown): error is ZozuApiError {
  return hasCode(error, 'unauthenticated')
}

export function claimMessages(client: ZozuClient, how: RunMessageHow, signal?: AbortSignal): Promise<Take> {
  return client.ask('joined.take', { how, reserve: HINT_RESERVE }, vTake, signal)
}

/** For callers that must never fail. */
export async function take(
  client: ZozuClient,
  how: RunMessageHow,
  signal = AbortSignal.timeout(ANSWER_MS),
): Promise<Take | 'nothing' | 'failed' | 'ended'> {
  try {
    const taken = await claimMessages(client, how, signal)
    return taken.messages.length > 0 ? taken : 'nothing'
  } catch (error) {
    return runEnded(error) ? 'ended' : 'failed'
  }
}

/**
 * Acknowledge only once the messages are in front of the session. A failure here loses nothing: the room gives an
 * unsettled claim's messages back after two minutes.
 */
export async function settleTaken(
  client: ZozuClient,
  { claimId }: Take,
  how: 'ack' | 'release',
  signal = AbortSignal.timeout(ANSWER_MS),
): Promise<void> {
  await client.call(`joined.${how}`, { claimId }, signal).catch(() => {})
}

export function formatDeliveries({ messages }: Take): string {
  const hint = messages.some(({ pairId }) => pairId) ? PAIR_ANSWER_HINT : ANSWER_HINT
  return formatRunMessages(messages, withOwnMark(hint))
}
