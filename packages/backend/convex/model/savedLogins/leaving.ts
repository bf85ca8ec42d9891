import { internal } from '../../_generated/api'
import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { stopBrowser } from '../browsers/lifecycle'
import { forgetLogins, keptIn, MAX_KEPT, savedByMember } from './savedLogins'

/** Those of a member who has left the team. What is too much for one call follows at once. */
export async function forgetLoginsOf(ctx: MutationCtx, { _id: memberId }: Doc<'members'>): Promise<void> {
  const saved = await savedByMember(ctx, memberId)
  for (const logins of saved) await takeBack(ctx, logins)
  const areAllKept = saved.every(({ forgottenAt }) => forgottenAt === undefined)
  if (saved.length === MAX_KEPT && areAllKept) {
    await ctx.scheduler.runAfter(0, internal.savedLogins.forgetRest, { memberId })
  }
}

/** Nobody is in the channel any more. */
export async function forgetLoginsIn(ctx: MutationCtx, channelId: Id<'channels'>): Promise<void> {
  for (const logins of await keptIn(ctx, channelId)) await takeBack(ctx, logins)
}

/** A browser that went on with them would leave the others signed in as someone who is gone. */
async function takeBack(ctx: MutationCtx, logins: Doc<'savedLogins'>): Promise<void> {
  await forgetLogins(ctx, logins, logins.savedBy)
  const browser = logins.usedBy && (await ctx.db.get(logins.usedBy))
  if (browser) await stopBrowser(ctx, browser, { endReason: 'ended', endedBy: logins.savedBy })
}
