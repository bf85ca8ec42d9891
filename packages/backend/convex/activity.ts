import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalMutation } from './_generated/server'
import { DAY_MS } from './lib/durations'
import { requireLimit, teamQuery } from './model/functions'
import { getMember } from './model/members/members'

const MAX_LISTED = 100
const KEPT_MS = 365 * DAY_MS
const SWEEP_BATCH = 1_000

export const list = teamQuery({
  scope: 'zozu.read',
  description: 'Who did what in the team, newest first.',
  args: { limit: v.number(), target: v.optional(v.string()) },
  help: { limit: `1 to ${MAX_LISTED}.`, target: 'A task id: only what was done to it.' },
  handler: async (ctx, { limit, target }) => {
    const { teamId } = ctx.caller
    const table = ctx.db.query('activity')
    const entries =
      target === undefined
        ? table.withIndex('by_team_at', (q) => q.eq('teamId', teamId))
        : table.withIndex('by_team_target_at', (q) => q.eq('teamId', teamId).eq('target', target))
    const rows = await entries.order('desc').take(requireLimit(limit, MAX_LISTED))
    return Promise.all(
      rows.map(async ({ at, actorId, accountableId, action, target }) => ({
        at,
        actor: { memberId: actorId, name: (await getMember(ctx, actorId)).name },
        accountable: accountableId && { name: (await getMember(ctx, accountableId)).name },
        action,
        target,
      })),
    )
  },
})

export const sweep = internalMutation({
  args: {},
  handler: async (ctx) => {
    const old = await ctx.db
      .query('activity')
      .withIndex('by_creation_time', (q) => q.lt('_creationTime', Date.now() - KEPT_MS))
      .take(SWEEP_BATCH)
    for (const entry of old) await ctx.db.delete(entry._id)
    if (old.length === SWEEP_BATCH) await ctx.scheduler.runAfter(0, internal.activity.sweep, {})
  },
})
