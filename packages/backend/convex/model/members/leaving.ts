import { internal } from '../../_generated/api'
import type { Doc } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { disconnectEndpoint } from '../a2a/ending'
import { putOutOfBrowsers } from '../browsers/leaving'
import { putOutOfCalls } from '../calls/leaving'
import { leaveChannels } from '../channels/leaving'
import { endConnectionsOf } from '../connectors/connectors'
import { leaveGitHub } from '../github/connects'
import { endJoinsOfMember } from '../joined/ending'
import { unlinkMachinesOf } from '../machines/sharing'
import { agentLeavesPairs } from '../pairs/leaving'
import { removeProfilesOf } from '../profiles/profiles'
import { stopRunsGivenTo } from '../runs/giving'
import { endCloudRunsOf } from '../runs/stopping'
import { forgetLoginsOf } from '../savedLogins/leaving'
import { leaveSpaces } from '../spaces/surface'
import { dropWishesOf } from '../surfaces/leaving'
import { unqueueTasksOf } from '../tasks/queue'
import { leaveTerminals } from '../terminals/surface'
import { withdrawStartsOf } from '../terminals/withdrawing'
import { leaveThreads, withdrawThreadsOf } from '../threads/upkeep'
import { removeWebhook } from '../webhooks/managing'
import { agentsAddedBy } from './members'
import { forgetPresence } from './presence'

/**
 * Shuts a member and their agents out at once. What was theirs follows in a mutation each: together it can be more
 * than one may do, and nobody must be able to stay in a team by owning too much.
 */
export async function memberLeft(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const { _id: memberId } of [member, ...(await agentsAddedBy(ctx, member._id))]) {
    await ctx.db.patch(memberId, { removedAt: Date.now(), status: undefined })
    await ctx.scheduler.runAfter(0, internal.members.clearUp, { memberId })
  }
}

/** Ends or hands on whatever was theirs: one line for each module. */
export async function clearUpAfter(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  await forgetPresence(ctx, member)
  await leaveChannels(ctx, member)
  await putOutOfCalls(ctx, member)
  await putOutOfBrowsers(ctx, member)
  await forgetLoginsOf(ctx, member)
  await endJoinsOfMember(ctx, member)
  await endConnectionsOf(ctx, member)
  await removeWebhook(ctx, member)
  await disconnectEndpoint(ctx, member)
  await stopRunsGivenTo(ctx, member)
  await agentLeavesPairs(ctx, member._id)
  await unqueueTasksOf(ctx, member)
  await removeProfilesOf(ctx, member)
  await unlinkMachinesOf(ctx, member)
  await leaveGitHub(ctx, member)
  await dropWishesOf(ctx, member)
  await withdrawStartsOf(ctx, member)
  await withdrawThreadsOf(ctx, member)
  await endCloudRunsOf(ctx, member)
  await leaveTerminals(ctx, member)
  await leaveThreads(ctx, member)
  await leaveSpaces(ctx, member)
}
