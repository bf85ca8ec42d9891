/*
 * Keeps the saved logins of a channel from listing them to wiping them. A row counts as kept while
 * forgottenAt is unset. forgetLogins sets it, and wipeIfDue plans the wipe once usedBy is empty
 * too; loginsWiped then marks the row and plans the last job for it. The functions that start with
 * require return the value or refuse, so callers can go on with what they get.
 */
import { retryDelay } from '@varlo/protocol/retryDelay'
import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { DAY_MS, HOUR_MS, MINUTE_MS } from '../../lib/durations'
import { byName } from '../../lib/nameOrder'
import { type Keep, MAX_LOGINS_NAME_LENGTH, mayChange } from '../../lib/sharedBrowsers'
import { readableChannel, refuseNotFound, requireChannel } from '../channels/access'
import { requireName } from '../functions/checks'
import { refuse } from '../functions/refuse'
import { memberReader, memberRef } from '../members/memberRefs'
import { agentsAddedBy, isAdmin } from '../members/members'

export const MAX_KEPT = 100
/**
 * An undefined number of days means no end: keepFor then clears expiresAt and plans nothing.
 */
const KEEP_DAYS = { '1d': 1, '7d': 7, '30d': 30, forever: undefined }
const FORGOTTEN_LISTED_MS = 30 * DAY_MS

type Logins = Doc<'savedLogins'>

export async function listLogins(ctx: QueryCtx, channelId: Id<'channels'>) {
  const kept = (await keptIn(ctx, channelId)).sort((one, other) => byName(one.name, other.name))
  // Kept rows have no forgottenAt, so the range above 0 leaves them out. The latest forgotten come
  // first, and the limit drops the oldest.
  const forgotten = await ctx.db
    .query('savedLogins')
    .withIndex('by_channel_forgotten', (q) => q.eq('channelId', channelId).gt('forgottenAt', 0))
    .order('desc')
    .take(MAX_KEPT)
  const readMember = memberReader(ctx)
  return Promise.all(
    [...kept, ...forgotten].map(async (logins) => ({
      ...showKeeping(logins),
      inUse: logins.usedBy !== undefined,
      lastUsedAt: logins.lastUsedAt,
      savedBy: await readMember(logins.savedBy),
      forgottenAt: logins.forgottenAt,
      forgottenBy: logins.forgottenBy && (await readMember(logins.forgottenBy)),
      forgetReason: logins.forgetReason,
    })),
  )
}

/**
 * Picks its fields instead of spreading the row, so profileRef stays out of both lists.
 */
export function showKeeping({ _id: savedLoginId, name, keep, expiresAt, forgottenAt }: Logins) {
  return { savedLoginId, name, status: forgottenAt === undefined ? 'kept' : 'forgotten', keep, expiresAt } as const
}

/**
 * Comparing with undefined matches rows where the field is unset. Logins in use are among them,
 * and so are those past expiresAt that nothing has forgotten yet.
 */
export function keptIn(ctx: QueryCtx, channelId: Id<'channels'>): Promise<Logins[]> {
  return ctx.db
    .query('savedLogins')
    .withIndex('by_channel_forgotten', (q) => q.eq('channelId', channelId).eq('forgottenAt', undefined))
    .take(MAX_KEPT)
}

/** What the member and their agents have saved in any channel, also those that they are in no more. */
export async function listOwnLogins(ctx: QueryCtx, member: Doc<'members'>) {
  const savers = [member, ...(await agentsAddedBy(ctx, member._id))]
  const saved = (await Promise.all(savers.map(({ _id }) => savedByMember(ctx, _id)))).flat()
  // Forgotten logins stay in this list while a browser still uses them, since their wipe waits for
  // it.
  return Promise.all(
    saved
      .filter(({ forgottenAt, usedBy }) => forgottenAt === undefined || usedBy)
      .map(async (logins) => {
        // Null when the member can't read the channel; the logins are listed all the same, without
        // its name.
        const channel = await readableChannel(ctx, member, logins.channelId)
        return { ...showKeeping(logins), channel: channel && { name: channel.name }, usedBy: logins.usedBy }
      }),
  )
}

/** Kept ones first. */
export function savedByMember(ctx: QueryCtx, memberId: Id<'members'>): Promise<Logins[]> {
  // An unset forgottenAt sorts before any number, so the limit cuts off forgotten rows before kept
  // ones.
  return ctx.db
    .query('savedLogins')
    .withIndex('by_saver_forgotten', (q) => q.eq('savedBy', memberId))
    .take(MAX_KEPT)
}

/** Whoever saved them may always take them back, also from outside their channel. */
export async function requireForgettable(ctx: QueryCtx, member: Doc<'members'>, savedLoginId: Id<'savedLogins'>) {
  const logins = await ctx.db.get(savedLoginId)
  // Anyone but the saver goes the stricter way, which needs access to the channel and may refuse.
  return logins && (await isSaver(ctx, member, logins)) ? logins : requireOwnLogins(ctx, member, savedLoginId)
}

export async function usesLoginsOf(ctx: QueryCtx, member: Doc<'members'>, { savedLoginId }: Doc<'browsers'>) {
  const logins = savedLoginId && (await ctx.db.get(savedLoginId))
  return logins ? isSaver(ctx, member, logins) : false
}

async function isSaver(ctx: QueryCtx, member: Doc<'members'>, { teamId, savedBy }: Logins): Promise<boolean> {
  // The false stands where requireOwnLogins passes isAdmin, so being an admin doesn't make one the
  // saver.
  return teamId === member.teamId && mayChange({ savedBy: await memberRef(ctx, savedBy) }, member._id, false)
}

export async function requireOwnLogins(ctx: QueryCtx, member: Doc<'members'>, savedLoginId: Id<'savedLogins'>) {
  const logins = (await ctx.db.get(savedLoginId)) ?? refuseNotFound()
  // Comes before the refusal below, which names the saver: whoever has no access to the channel
  // doesn't learn that name.
  await requireChannel(ctx, member, logins.channelId)
  const savedBy = await memberRef(ctx, logins.savedBy)
  if (mayChange({ savedBy }, member._id, await isAdmin(ctx, member))) return logins
  return refuse('forbidden', `Only ${savedBy.name} or an admin can change these logins.`)
}

export function requireKept(logins: Logins): Logins {
  return logins.forgottenAt === undefined ? logins : refuse('conflict', 'These logins were forgotten.')
}

export function requireLoginsName(typed: string): string {
  return requireName(typed, 'Enter a name to keep logins.', MAX_LOGINS_NAME_LENGTH)
}

/** Counted from now. Use doesn't prolong it. */
export async function keepFor(ctx: MutationCtx, savedLoginId: Id<'savedLogins'>, keep: Keep): Promise<void> {
  const days = KEEP_DAYS[keep]
  // With '7d' chosen on day 0, expiresAt is day 7; choosing it again on day 2 moves it to day 9.
  // The call planned for day 7 isn't cancelled, so expire must go by the row and not by having
  // been called.
  const expiresAt = days && Date.now() + days * DAY_MS
  await ctx.db.patch(savedLoginId, { keep, expiresAt })
  if (expiresAt) await ctx.scheduler.runAt(expiresAt, internal.savedLogins.expire, { savedLoginId })
}

export async function forgetLogins(ctx: MutationCtx, logins: Logins, forgottenBy?: Id<'members'>): Promise<void> {
  // A second call changes nothing, so the first time, member and reason stay.
  if (logins.forgottenAt !== undefined) return
  // Leaving out forgottenBy is what marks them as expired.
  const forgetReason = forgottenBy ? 'forgotten' : 'expired'
  await ctx.db.patch(logins._id, { forgottenAt: Date.now(), forgottenBy, forgetReason })
  await wipeIfDue(ctx, logins._id)
}

/** Only once no browser uses them: it would save them again as it ends. The next try is planned before this one. */
export async function wipeIfDue(ctx: MutationCtx, savedLoginId: Id<'savedLogins'>, tries = 0): Promise<void> {
  // Read anew because callers patch the row just before: forgetLogins sets forgottenAt, and
  // releaseLogins clears usedBy.
  const logins = await ctx.db.get(savedLoginId)
  // Without a profileRef there is no profile to wipe. Once wiped is set, a later try ends here,
  // which stops the chain.
  if (!logins?.profileRef || logins.forgottenAt === undefined || logins.usedBy || logins.wiped) return
  await ctx.scheduler.runAfter(0, internal.savedLogins.wipe, { savedLoginId, profile: logins.profileRef })
  await ctx.scheduler.runAfter(retryDelay(tries, MINUTE_MS, HOUR_MS), internal.savedLogins.wipeAgain, {
    savedLoginId,
    tries: tries + 1,
  })
}

export async function loginsWiped(ctx: MutationCtx, savedLoginId: Id<'savedLogins'>): Promise<void> {
  const logins = await ctx.db.get(savedLoginId)
  // Covers both a row that is gone and one that isn't forgotten.
  if (logins?.forgottenAt === undefined) return
  await ctx.db.patch(savedLoginId, { wiped: true })
  // Counted from the forgetting, not the wipe: forgotten on day 0 and wiped on day 2, the job
  // still runs on day 30.
  await ctx.scheduler.runAt(logins.forgottenAt + FORGOTTEN_LISTED_MS, internal.browserJobs.forget, {
    rowId: savedLoginId,
  })
}
