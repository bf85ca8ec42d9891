import { v } from 'convex/values'
import { internal } from './_generated/api'
import { internalAction, internalMutation } from './_generated/server'
import { overwriteProfile } from './model/browsers/service'
import { requireChannel } from './model/channels/access'
import { teamMutation, teamQuery } from './model/functions'
import { getMember } from './model/members/members'
import { forgetLoginsOf } from './model/savedLogins/leaving'
import * as saved from './model/savedLogins/savedLogins'
import { vKeep } from './model/savedLogins/tables'

const savedLoginId = v.id('savedLogins')

export const list = teamQuery({
  scope: 'zozu.read',
  description: "The logins that a channel's shared browsers keep, and those forgotten in the last 30 days.",
  args: { channelId: v.id('channels') },
  handler: async (ctx, { channelId }) => saved.listLogins(ctx, (await requireChannel(ctx, ctx.caller, channelId))._id),
})

export const mine = teamQuery({
  scope: 'zozu.read',
  description: 'The logins that you or your agents saved in any channel, and the browser that uses them now.',
  args: {},
  handler: (ctx) => saved.listOwnLogins(ctx, ctx.caller),
})

export const setKeep = teamMutation({
  scope: 'browsers.use',
  description: 'Keep saved logins for another period, counted from now.',
  args: { savedLoginId, keep: vKeep },
  handler: async (ctx, { savedLoginId, keep }) => {
    saved.requireKept(await saved.requireOwnLogins(ctx, ctx.caller, savedLoginId))
    await saved.keepFor(ctx, savedLoginId, keep)
  },
})

export const rename = teamMutation({
  scope: 'browsers.use',
  description: 'Rename saved logins.',
  args: { savedLoginId, name: v.string() },
  handler: async (ctx, { savedLoginId, name }) => {
    saved.requireKept(await saved.requireOwnLogins(ctx, ctx.caller, savedLoginId))
    await ctx.db.patch(savedLoginId, { name: saved.requireLoginsName(name) })
  },
})

export const forget = teamMutation({
  scope: 'browsers.use',
  description: 'Forget saved logins: no browser loads them again, and the service overwrites them.',
  args: { savedLoginId },
  handler: async (ctx, { savedLoginId }) =>
    saved.forgetLogins(ctx, await saved.requireForgettable(ctx, ctx.caller, savedLoginId), ctx.caller._id),
})

export const forgetRest = internalMutation({
  args: { memberId: v.id('members') },
  handler: async (ctx, { memberId }): Promise<void> => forgetLoginsOf(ctx, await getMember(ctx, memberId)),
})

export const expire = internalMutation({
  args: { savedLoginId },
  handler: async (ctx, { savedLoginId }): Promise<void> => {
    const logins = await ctx.db.get(savedLoginId)
    if (logins?.expiresAt !== undefined && logins.expiresAt <= Date.now()) await saved.forgetLogins(ctx, logins)
  },
})

export const wipe = internalAction({
  args: { savedLoginId, profile: v.string() },
  handler: async (ctx, { savedLoginId, profile }): Promise<void> => {
    const isWiped = await overwriteProfile(profile).then(
      () => true,
      () => false,
    )
    if (isWiped) await ctx.runMutation(internal.savedLogins.wiped, { savedLoginId })
  },
})

export const wiped = internalMutation({
  args: { savedLoginId },
  handler: (ctx, { savedLoginId }): Promise<void> => saved.loginsWiped(ctx, savedLoginId),
})

export const wipeAgain = internalMutation({
  args: { savedLoginId, tries: v.number() },
  handler: (ctx, { savedLoginId, tries }): Promise<void> => saved.wipeIfDue(ctx, savedLoginId, tries),
})
