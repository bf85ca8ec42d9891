import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalMutation, internalQuery } from './_generated/server'
import { DAY_MS, SECOND_MS } from './lib/durations'
import { getChannel } from './model/channels/access'
import { dropAlertsOf, noteExpiredAlerts } from './model/messages/alerts'
import { POST_KEY_LIFE_MS } from './model/messages/postKeys'
import { timeFields } from './model/messages/searchTimes'
import { vPreview } from './model/messages/tables'
import { tellInTurns, vReceiver } from './model/messages/telling'
import { noteOnNames } from './model/messages/unheardNames'
import { findKeeper, UPLOAD_LIFE_MS } from './model/messages/uploads'
import { keepPreviews } from './model/previews/previews'

const ALERT_LIFE_MS = 7 * DAY_MS
const SWEPT_AT_ONCE = 500
const DATED_AT_ONCE = 100

export const tellMore = internalMutation({
  args: { messageId: v.id('messages'), receivers: v.array(vReceiver) },
  handler: async (ctx, { messageId, receivers }): Promise<void> => {
    const message = await ctx.db.get(messageId)
    if (!message || message.deletedAt !== undefined) return
    await tellInTurns(ctx, { message, channel: await getChannel(ctx, message.channelId) }, receivers)
  },
})

export const noteOnPost = internalQuery({
  args: { messageId: v.id('messages') },
  handler: (ctx, { messageId }): Promise<string | undefined> => noteOnNames(ctx, messageId),
})

export const dropMoreAlerts = internalMutation({
  args: { memberId: v.id('members'), channelId: v.optional(v.id('channels')) },
  handler: (ctx, { memberId, channelId }): Promise<void> => dropAlertsOf(ctx, memberId, channelId),
})

export const addPreviews = internalMutation({
  args: { messageId: v.id('messages'), previews: v.array(vPreview) },
  handler: (ctx, { messageId, previews }): Promise<void> => keepPreviews(ctx, messageId, previews),
})

export const sweepExpired = internalMutation({
  args: {},
  handler: async (ctx): Promise<void> => {
    const now = Date.now()
    const expired = [
      ctx.db.query('alerts').withIndex('by_at', (q) => q.lt('at', now - ALERT_LIFE_MS)),
      ctx.db.query('postKeys').withIndex('by_at', (q) => q.lt('at', now - POST_KEY_LIFE_MS)),
      ctx.db
        .query('uploads')
        .withIndex('by_storage_at', (q) => q.eq('storageId', undefined).lt('at', now - UPLOAD_LIFE_MS)),
    ]
    const rows = (await Promise.all(expired.map((query) => query.take(SWEPT_AT_ONCE)))).flat()
    await noteExpiredAlerts(
      ctx,
      rows.filter((row) => 'seq' in row),
    )
    for (const row of rows) await ctx.db.delete(row._id)
    if (rows.length >= SWEPT_AT_ONCE) await ctx.scheduler.runAfter(0, internal.messageJobs.sweepExpired, {})
  },
})

/** Deletes bytes that were uploaded and never kept. Past that age nothing can keep them, so one look at each will do. */
export const sweepFiles = internalMutation({
  args: {},
  handler: async (ctx): Promise<void> => {
    const sweep = await ctx.db.query('fileSweeps').first()
    const files = await ctx.db.system
      .query('_storage')
      .withIndex('by_creation_time', (q) =>
        q.gt('_creationTime', sweep?.upTo ?? 0).lt('_creationTime', Date.now() - UPLOAD_LIFE_MS),
      )
      .take(SWEPT_AT_ONCE)
    for (const file of files) if (!(await findKeeper(ctx, file._id))) await ctx.storage.delete(file._id)
    const upTo = files.at(-1)?._creationTime
    if (upTo === undefined) return
    if (sweep) await ctx.db.patch(sweep._id, { upTo })
    else await ctx.db.insert('fileSweeps', { upTo })
    if (files.length === SWEPT_AT_ONCE) await ctx.scheduler.runAfter(0, internal.messageJobs.sweepFiles, {})
  },
})

/** Texts from before search went by their time. A few at once, since each is indexed anew. */
export const dateTexts = internalMutation({
  args: {},
  handler: async (ctx): Promise<void> => {
    const texts = await ctx.db
      .query('messageTexts')
      .withIndex('by_month', (q) => q.eq('month', undefined))
      .order('desc')
      .take(DATED_AT_ONCE)
    for (const { _id, postedAt } of texts) await ctx.db.patch(_id, timeFields(postedAt))
    if (texts.length === DATED_AT_ONCE) await ctx.scheduler.runAfter(SECOND_MS, internal.messageJobs.dateTexts, {})
  },
})
