import type { Doc, Id } from '../../_generated/dataModel'
import type { MutationCtx } from '../../_generated/server'
import { takeNextPlace } from '../channels/heads'
import type { RoomLine } from './tables'

/** A line that the room writes about what `member` did. It tells nobody, and is never unread. */
export async function postRoomLine(
  ctx: MutationCtx,
  member: Doc<'members'>,
  channelId: Id<'channels'>,
  system: RoomLine,
) {
  await ctx.db.insert('messages', {
    teamId: member.teamId,
    channelId,
    ...(await takeNextPlace(ctx, channelId, 'room line')),
    inChannel: true,
    authorId: member._id,
    system,
    body: '',
    format: 'markdown',
    attachments: [],
    mentionedTasks: [],
    mentionedRuns: [],
    addressedRuns: [],
  })
}
