import { v } from 'convex/values'
import { internalMutation } from './_generated/server'
import { refuseNotFound } from './model/channels/access'
import { refuse, teamMutation, teamQuery } from './model/functions'
import { requireMachine } from './model/machines/machines'
import { accountableId } from './model/members/memberRefs'
import { addProfile, profilesOf, profilesOn, removeProfile, showProfiles } from './model/profiles/profiles'

const machineId = v.id('machines')
const profileId = v.id('profiles')

export const mine = teamQuery({
  scope: 'zozu.read',
  description: 'Your login profiles on every machine, first to expire first.',
  args: {},
  handler: async (ctx) => showProfiles(ctx, await profilesOf(ctx, accountableId(ctx.caller))),
})

export const onMachine = teamQuery({
  scope: 'zozu.read',
  description: "Everyone's login profiles on one machine, first to expire first.",
  args: { machineId },
  handler: async (ctx, { machineId }) => {
    await requireMachine(ctx, ctx.caller, machineId)
    return showProfiles(ctx, await profilesOn(ctx, machineId))
  },
})

export const create = teamMutation({
  scope: 'runs.start',
  description: "Make a login profile on a machine, which keeps your agents' logins apart from the machine's own.",
  args: { machineId, name: v.string(), keepForMs: v.number(), acceptReadableByOwner: v.optional(v.boolean()) },
  help: {
    keepForMs: 'After this long the machine deletes it, with the logins in it.',
    acceptReadableByOwner:
      "Needed on a machine that isn't yours: its owner, or on a team's machine anyone, can read everything in the profile.",
  },
  handler: async (ctx, { machineId, ...args }) => ({
    profileId: await addProfile(ctx, ctx.caller, await requireMachine(ctx, ctx.caller, machineId), args),
  }),
})

export const remove = teamMutation({
  scope: 'runs.start',
  description: 'Delete one of your login profiles. The terminals that run on it end.',
  args: { profileId },
  handler: async (ctx, { profileId }) => {
    const profile = await ctx.db.get(profileId)
    if (profile?.teamId !== ctx.caller.teamId) return refuseNotFound()
    if (profile.memberId !== accountableId(ctx.caller)) refuse('forbidden', 'Only whose profile it is can delete it.')
    await removeProfile(ctx, profile)
  },
})

export const expire = internalMutation({
  args: { profileId },
  handler: async (ctx, { profileId }) => {
    if (await ctx.db.get(profileId)) await ctx.db.delete(profileId)
  },
})
