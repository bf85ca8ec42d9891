import { v } from 'convex/values'
import { makeChannel } from './model/channels/making'
import { accountMutation, accountQuery, requireName, teamMutation, teamQuery } from './model/functions'
import { canSendMail } from './model/invites/mailing'
import { addMember, requireRoomForTeam } from './model/members/joining'
import { type MemberName, named } from './model/members/memberRefs'
import { formerMembersOf, membersOf, showMember } from './model/members/members'
import { openViewer } from './model/runs/viewer'
import { showRoster } from './model/teams/roster'
import { callQualityLimit, onOrOff } from './model/teams/tables'
import { changeSettings, getTeam, teamsOf } from './model/teams/teams'

export const mine = accountQuery({
  description: 'Your teams, in the order in which you joined them.',
  args: {},
  handler: (ctx) => teamsOf(ctx, ctx.person._id),
})

export const create = accountMutation({
  description: 'Make a team, with you as its first admin.',
  args: { name: v.string() },
  handler: async (ctx, args) => {
    const name = requireName(args.name, 'Give the team a name.')
    await requireRoomForTeam(ctx, ctx.person)
    const teamId = await ctx.db.insert('teams', { name })
    const admin = await addMember(ctx, teamId, { person: ctx.person }, 'admin')
    await makeChannel(ctx, teamId, 'general', admin._id)
    return teamId
  },
})

export const members = teamQuery({
  scope: 'zozu.read',
  description: "The team's people and agents, in the order in which they joined.",
  args: {},
  handler: async (ctx) => {
    const rows = await membersOf(ctx, ctx.caller.teamId)
    return rows.map((member) => showMember(member, rows))
  },
})

export const formerMembers = teamQuery({
  scope: 'zozu.read',
  description: 'The people and agents who left the team, last first: messages go on naming them.',
  args: {},
  handler: async (ctx): Promise<MemberName[]> => (await formerMembersOf(ctx, ctx.caller.teamId)).map(named),
})

export const roster = teamQuery({
  scope: 'zozu.read',
  description: "The team's agents, then the agent tools that are at work, each with the state of its most urgent run.",
  args: {},
  handler: (ctx) => showRoster(ctx, openViewer(ctx, ctx.caller)),
})

export const settings = teamQuery({
  scope: 'zozu.read',
  description:
    "The team's settings, and whether the room can send mail. A setting that is absent has its default: previews on, reminders on, no call limit.",
  args: {},
  handler: async (ctx) => {
    const { linkPreviews, inviteReminders, callQualityLimit } = await getTeam(ctx, ctx.caller.teamId)
    return { linkPreviews, inviteReminders, callQualityLimit, canSendMail: canSendMail() }
  },
})

export const setLinkPreviews = teamMutation({
  scope: 'team.admin',
  only: 'admins',
  description: 'Turn previews of links in messages on or off.',
  args: { linkPreviews: onOrOff },
  handler: (ctx, args) => changeSettings(ctx, ctx.caller, args),
})

export const setInviteReminders = teamMutation({
  scope: 'team.admin',
  only: 'admins',
  description: 'Turn the reminder mail for invites that wait on or off.',
  args: { inviteReminders: onOrOff },
  handler: (ctx, args) => changeSettings(ctx, ctx.caller, args),
})

export const setCallQualityLimit = teamMutation({
  scope: 'team.admin',
  only: 'admins',
  description: "Limit the quality of the team's calls.",
  args: { limit: callQualityLimit },
  handler: (ctx, { limit }) => changeSettings(ctx, ctx.caller, { callQualityLimit: limit }),
})
