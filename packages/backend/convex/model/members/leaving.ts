import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { leaveChannels } from '../channels/membership'
import { endJoinsOfMember } from '../joined/ending'
import { unlinkMachinesOf } from '../machines/sharing'
import { agentLeavesPairs } from '../pairs/leaving'
import { removeProfilesOf } from '../profiles/profiles'
import { unqueueTasksOf } from '../tasks/queue'
import { leaveTerminals } from '../terminals/leaving'
import { agentsAddedBy } from './members'
import { forgetPresence } from './presence'

/** Takes a member out of the team, and with them whatever was theirs in each module. */
export async function memberLeft(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const agent of await agentsAddedBy(ctx, member._id)) await memberLeft(ctx, agent)
  await ctx.db.patch(member._id, { removedAt: Date.now(), status: undefined })
  await forgetPresence(ctx, member)
  await leaveChannels(ctx, member)
  await endJoinsOfMember(ctx, member)
  await agentLeavesPairs(ctx, member._id)
  await unqueueTasksOf(ctx, member)
  await removeProfilesOf(ctx, member)
  await unlinkMachinesOf(ctx, member)
  await leaveTerminals(ctx, member)
}
