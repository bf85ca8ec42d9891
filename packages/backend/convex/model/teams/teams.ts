import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx, QueryCtx } from '../../_generated/server'
import { logActivity } from '../activity/activity'
import { membershipsOf } from '../members/members'
import { getRow } from '../rows'

type TeamSettings = Pick<Doc<'teams'>, 'linkPreviews' | 'inviteReminders' | 'callQualityLimit'>

/** Teams are never deleted, so an id that a row holds always finds one. */
export function getTeam(ctx: QueryCtx, teamId: Id<'teams'>): Promise<Doc<'teams'>> {
  return getRow(ctx, teamId)
}

export async function teamsOf(ctx: QueryCtx, personId: Id<'people'>) {
  const memberships = await membershipsOf(ctx, personId)
  return Promise.all(
    memberships.map(async ({ _id: memberId, teamId, role }) => {
      const { name } = await getTeam(ctx, teamId)
      return { teamId, memberId, name, role }
    }),
  )
}

export async function changeSettings(ctx: MutationCtx, admin: Doc<'members'>, settings: TeamSettings): Promise<void> {
  await ctx.db.patch(admin.teamId, settings)
  await logActivity(ctx, admin, 'team.setting_changed')
}
