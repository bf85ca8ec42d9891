import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { putOutOfBrowserIn } from '../browsers/leaving'
import { putOutOfCallIn } from '../calls/leaving'
import { getMember } from '../members/members'
import { dropAlertsOf } from '../messages/alerts'
import { leaveWork } from '../runs/leaving'
import { forgetLoginsIn } from '../savedLogins/leaving'
import { closeBarredViews } from '../spaces/views'
import { findSeat, isEmpty, privateChannelsOf } from './access'
import { findReadState } from './readStates'

/** A member is out of a private channel: one line for each module that holds something of theirs there. */
export async function channelLost(ctx: MutationCtx, memberId: Id<'members'>, channelId: Id<'channels'>): Promise<void> {
  await unseat(ctx, memberId, channelId)
  await dropAlertsOf(ctx, memberId, channelId)
  await putOutOfCallIn(ctx, memberId, channelId)
  await putOutOfBrowserIn(ctx, memberId, channelId)
  await closeBarredViews(ctx, { memberId })
  await leaveWork(ctx, await getMember(ctx, memberId), 'conversation')
}

/** For one who leaves the team. Their direct messages stay as they are for the others. */
export async function leaveChannels(ctx: MutationCtx, member: Doc<'members'>): Promise<void> {
  for (const channel of await privateChannelsOf(ctx, member._id)) await unseat(ctx, member._id, channel._id)
  await dropAlertsOf(ctx, member._id)
}

async function unseat(ctx: MutationCtx, memberId: Id<'members'>, channelId: Id<'channels'>): Promise<void> {
  const rows = [await findSeat(ctx, channelId, memberId), await findReadState(ctx, memberId, channelId)]
  for (const row of rows) if (row) await ctx.db.delete(row._id)
  if (await isEmpty(ctx, channelId)) await forgetLoginsIn(ctx, channelId)
}
