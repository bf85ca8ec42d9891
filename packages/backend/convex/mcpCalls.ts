import { eventLimit, nextPollMs } from '@varlo/protocol/mcp/eventParams'
import { formatEv1Cursor } from '@varlo/protocol/mcp/remoteCursors'
import { COMPLETE } from '@varlo/protocol/mcp/revisions'
import { v } from 'convex/values'
import type { Id } from './_generated/dataModel'
import { internalMutation, internalQuery } from './_generated/server'
import { connectorOfVisit, vVisit } from './model/connectors/connectors'
import { expiredUpTo, readEvents, showEvent, startOf } from './model/connectors/reading'
import { dropSubscription, keepSubscription } from './model/connectors/subscribing'
import { vBearer } from './model/functions/credentials'
import { answeringRefusals } from './model/functions/refuse'
import { admitToStream, requireAgentBearer, streamOf, vAskedStream } from './model/mcp/streamAccess'

const asked = { key: vBearer, stream: vAskedStream }
const start = { cursor: v.optional(v.number()), since: v.optional(v.number()) }

export const visit = internalMutation({
  args: vVisit,
  handler: (ctx, visit): Promise<Id<'connectors'> | null> => connectorOfVisit(ctx, visit),
})

export const scopes = internalQuery({
  args: { key: vBearer },
  handler: (ctx, { key }): Promise<unknown> =>
    answeringRefusals(ctx, async () => (await requireAgentBearer(ctx, key)).key.scopes),
})

export const checkStream = internalQuery({
  args: asked,
  handler: (ctx, { key, stream }): Promise<unknown> =>
    answeringRefusals(ctx, async () => (await admitToStream(ctx, key, stream)).stream.name),
})

export const poll = internalQuery({
  args: { ...asked, ...start, maxEvents: v.optional(v.number()) },
  handler: (ctx, { key, cursor, since, maxEvents, ...asked }): Promise<unknown> =>
    answeringRefusals(ctx, async (ctx) => {
      const { credential, stream } = await admitToStream(ctx, key, asked.stream)
      const after = cursor ?? (await startOf(ctx, credential.member, stream, since))
      const expired = await expiredUpTo(ctx, credential.member, stream)
      const page = await readEvents(ctx, credential.member, stream, Math.max(after, expired), eventLimit(maxEvents))
      return {
        ...COMPLETE,
        events: page.events.map(showEvent),
        cursor: formatEv1Cursor(page.cursor),
        hasMore: page.hasMore,
        truncated: after < expired,
        nextPollMs: nextPollMs(page.hasMore),
      }
    }),
})

export const subscribe = internalMutation({
  args: { ...asked, ...start, url: v.string(), sealedSecret: v.string(), ttlMs: v.optional(v.number()) },
  handler: (ctx, { key, stream: wanted, ...wish }): Promise<unknown> =>
    answeringRefusals(ctx, async (ctx) => {
      const { credential, stream } = await admitToStream(ctx, key, wanted)
      return { ...COMPLETE, ...(await keepSubscription(ctx, credential, stream, wish)) }
    }),
})

export const unsubscribe = internalMutation({
  args: { ...asked, url: v.string() },
  handler: (ctx, { key, stream, url }): Promise<unknown> =>
    answeringRefusals(ctx, async (ctx) => {
      const { member } = await requireAgentBearer(ctx, key)
      return { ...COMPLETE, unsubscribed: await dropSubscription(ctx, member, streamOf(ctx, stream), url) }
    }),
})
