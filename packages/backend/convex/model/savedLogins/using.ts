/*
 * Ties saved logins to the life of a browser. requireLoginsChoice checks the choice before the
 * browser has a row and returns a function that claims the logins through usedBy. loginsLoaded
 * stores the profile's name, and releaseLogins frees the row at the end, or deletes it if no
 * profile was ever stored.
 */
import { type ObjectType, v } from 'convex/values'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { refuseNotFound } from '../channels/access'
import { refuse } from '../functions/refuse'
import { keepFor, keptIn, MAX_KEPT, requireKept, requireLoginsName, wipeIfDue } from './savedLogins'
import { vKeep } from './tables'

export const loginsChoice = {
  newSavedLogin: v.optional(v.object({ name: v.string(), keep: vKeep })),
  savedLoginId: v.optional(v.id('savedLogins')),
}

export type LoginsChoice = ObjectType<typeof loginsChoice>

type TakeLogins = (usedBy: Id<'browsers'>) => Promise<{ savedLoginId?: Id<'savedLogins'>; profile?: string | true }>

/** Checks and writes nothing. What it gives takes the logins for a browser, once that has its row. */
export async function requireLoginsChoice(
  ctx: MutationCtx,
  { teamId, _id: savedBy }: Doc<'members'>,
  channelId: Id<'channels'>,
  { newSavedLogin, savedLoginId }: LoginsChoice,
): Promise<TakeLogins> {
  if (newSavedLogin && savedLoginId) refuse('invalid', 'Pass newSavedLogin or savedLoginId, not both.')
  if (savedLoginId) {
    const logins = await ctx.db.get(savedLoginId)
    // A missing row and one from another channel get the same answer.
    if (logins?.channelId !== channelId) refuseNotFound()
    if (requireKept(logins).usedBy) refuse('conflict', 'These logins are in use.')
    // Must be called in the mutation that made the checks, so that no other browser can take the
    // logins in between.
    return async (usedBy) => {
      await ctx.db.patch(savedLoginId, { usedBy })
      return { savedLoginId, profile: logins.profileRef }
    }
  }
  if (!newSavedLogin) return async () => ({})
  const { keep } = newSavedLogin
  const name = requireLoginsName(newSavedLogin.name)
  // Logins in use count too. With 99 kept one more fits; with 100 it refuses.
  if ((await keptIn(ctx, channelId)).length >= MAX_KEPT)
    refuse('conflict', `A channel keeps up to ${MAX_KEPT} sets of logins.`)
  return async (usedBy) => {
    // The row starts without a profileRef, and profile is true instead of a name.
    const madeId = await ctx.db.insert('savedLogins', { teamId, channelId, name, keep, savedBy, usedBy, wiped: false })
    await keepFor(ctx, madeId, keep)
    return { savedLoginId: madeId, profile: true }
  }
}

/** The service names a new profile after the session that first saves it. */
export async function loginsLoaded(ctx: MutationCtx, { savedLoginId }: Doc<'browsers'>, sessionId: string) {
  const logins = savedLoginId && (await ctx.db.get(savedLoginId))
  // Later sessions leave the first name in place.
  if (logins && !logins.profileRef) await ctx.db.patch(logins._id, { profileRef: sessionId })
}

/** Their browser has ended. */
export async function releaseLogins(ctx: MutationCtx, { savedLoginId, liveAt }: Doc<'browsers'>): Promise<void> {
  const logins = savedLoginId && (await ctx.db.get(savedLoginId))
  if (!logins) return
  if (!logins.profileRef) return ctx.db.delete(logins._id)
  // usedBy has to be cleared before wipeIfDue, which does nothing while it is set. A browser that
  // never went live leaves lastUsedAt as it was.
  await ctx.db.patch(logins._id, { usedBy: undefined, lastUsedAt: liveAt ? Date.now() : logins.lastUsedAt })
  await wipeIfDue(ctx, logins._id)
}
