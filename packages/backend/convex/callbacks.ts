'use node'

import { isRecord } from '@varlo/protocol/isRecord'
import { parseJson } from '@varlo/protocol/json'
import { MCP_EVENTS_ERROR } from '@varlo/protocol/mcp/events'
import {
  decodeWhsecSecret,
  MAX_DELIVERY_BYTES,
  SECRET_FORM,
  signedHeaders,
} from '@varlo/protocol/node/webhookSignatures'
import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalAction } from './_generated/server'
import { SECOND_MS } from './lib/durations'
import type { Outcome } from './model/connectors/pushing'
import { type AgentAnswer, requestAgent } from './model/outbound/agentRequests'
import { newSecret, unseal } from './model/secrets'

// Smaller plans run eight actions at once, so a slow address must not keep one from the others.
const TURN_MS = 10 * SECOND_MS

const subscriptionId = v.id('eventSubscriptions')
const callback = { url: v.string(), sealedSecret: v.string() }

type Delivery = { url: string; sealedSecret: string; subscriptionId?: string; id: string; body: string }

/** Why this address can't be subscribed; null when it holds the secret and wants the events. */
export const challenge = internalAction({
  args: callback,
  handler: async (_ctx, callback): Promise<string | null> => {
    if (!decodeWhsecSecret(unseal(callback.sealedSecret))) return `delivery.secret must be ${SECRET_FORM}.`
    const challenge = newSecret()
    const answer = await post({ ...callback, ...envelope({ type: 'verification', challenge }) })
    const echo = answer.status === 200 ? parseJson(answer.text) : undefined
    if (isRecord(echo) && echo.challenge === challenge) return null
    return `delivery.url didn't answer the verification with its challenge (${problemOf(answer)}).`
  },
})

export const deliver = internalAction({
  args: { subscriptionId, turn: v.number() },
  handler: async (ctx, sender): Promise<void> => {
    let outcome: Outcome | undefined
    for (const end = performance.now() + TURN_MS; ; ) {
      const push = await ctx.runMutation(internal.subscriptionJobs.advance, { ...sender, outcome })
      if (!push) return
      if (performance.now() > end) return void (await ctx.scheduler.runAfter(0, internal.callbacks.deliver, sender))
      const answer = await post({ ...push, subscriptionId: sender.subscriptionId })
      outcome = { pushed: push.pushed, status: answer.status, problem: problemOf(answer) }
    }
  },
})

/** Tried once: a subscriber that misses it is refused at its next renewal. */
export const terminate = internalAction({
  args: { ...callback, subscriptionId, why: v.string() },
  handler: async (_ctx, { why, ...target }): Promise<void> => {
    const error = { code: MCP_EVENTS_ERROR.FORBIDDEN, message: why }
    await post({ ...target, ...envelope({ type: 'terminated', error }) })
  },
})

function envelope(content: object) {
  return { id: newSecret('msg_'), body: JSON.stringify(content) }
}

async function post({ url, sealedSecret, subscriptionId, id, body }: Delivery): Promise<AgentAnswer> {
  // A receiver may cut the connection on a body this large, which would look like a fault that passes.
  if (new TextEncoder().encode(body).length > MAX_DELIVERY_BYTES) return { status: 413, text: '' }
  const headers = {
    'content-type': 'application/json',
    ...(subscriptionId && { 'x-mcp-subscription-id': subscriptionId }),
    ...signedHeaders(unseal(sealedSecret), id, body),
  }
  return requestAgent(url, { method: 'POST', headers, body })
}

function problemOf(answer: AgentAnswer): string {
  return answer.status === undefined ? answer.problem : `HTTP ${answer.status}`
}
