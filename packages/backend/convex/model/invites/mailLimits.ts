import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { DAY_MS, HOUR_MS } from '../../lib/durations'

const MAX_TO_ADDRESS_AN_HOUR = 3
const MAX_BY_TEAM_A_DAY = 50

/**
 * Anyone can make a team and invite strangers, who must not get more mail than an invite is worth. Answers what stands
 * in the way of one more, and counts it when nothing does.
 */
export async function takeMail(ctx: MutationCtx, { teamId, email }: Doc<'invites'>): Promise<string | undefined> {
  const now = Date.now()
  const toAddress = await ctx.db
    .query('inviteMails')
    .withIndex('by_email', (q) => q.eq('email', email).gt('sentAt', now - HOUR_MS))
    .take(MAX_TO_ADDRESS_AN_HOUR)
  if (toAddress.length === MAX_TO_ADDRESS_AN_HOUR)
    return `${email} got ${MAX_TO_ADDRESS_AN_HOUR} of them within an hour`
  const byTeam = await ctx.db
    .query('inviteMails')
    .withIndex('by_team', (q) => q.eq('teamId', teamId).gt('sentAt', now - DAY_MS))
    .take(MAX_BY_TEAM_A_DAY)
  if (byTeam.length === MAX_BY_TEAM_A_DAY) return `this team sent ${MAX_BY_TEAM_A_DAY} of them within a day`
  const past = await ctx.db
    .query('inviteMails')
    .withIndex('by_team', (q) => q.eq('teamId', teamId).lte('sentAt', now - DAY_MS))
    .take(MAX_BY_TEAM_A_DAY)
  for (const { _id } of past) await ctx.db.delete(_id)
  await ctx.db.insert('inviteMails', { teamId, email, sentAt: now })
  return undefined
}
