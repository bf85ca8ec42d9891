import type { Doc, Id } from '../../_generated/dataModel'
import type { QueryCtx } from '../../_generated/server'
import { nameKeyOf } from '../../lib/channelNames'
import { getChannel, privateChannelsOf, readableChannel } from './access'
import { findTeamChannel } from './making'

/** A channel, or with `messageId` the thread under that message. */
export type Place = { channelId: Id<'channels'>; messageId?: Id<'messages'> }

export async function placeWords(ctx: QueryCtx, { channelId, messageId }: Place): Promise<string> {
  const channel = await getChannel(ctx, channelId)
  const words = channel.kind === 'direct' ? 'a direct message' : `#${channel.name}`
  return messageId ? `a thread in ${words}` : words
}

/** The place that a run names, as "#name" or by its id, among those that `member` is in. Team channels come first. */
export async function findPlace(ctx: QueryCtx, text: string, member: Doc<'members'>): Promise<Doc<'channels'> | null> {
  const channelId = ctx.db.normalizeId('channels', text.trim())
  if (channelId) return readableChannel(ctx, member, channelId)
  const teamChannel = await findTeamChannel(ctx, member.teamId, text)
  if (teamChannel) return teamChannel
  const privateChannels = await privateChannelsOf(ctx, member._id)
  return privateChannels.find(({ nameKey }) => nameKey === nameKeyOf(text)) ?? null
}
