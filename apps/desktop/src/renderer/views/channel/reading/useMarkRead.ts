import { api } from '@varlo/backend/api'
import type { OptimisticLocalStore } from 'convex/browser'
import { useConvex } from 'convex/react'
import type { ChannelId, MessageId, TeamId } from '../../../lib/room/records'
import { useSession } from '../../../lib/session'
import type { ReadMark } from './readThrough'

/** Reads through a message, or without one through the newest. Rejects when the room doesn't take the mark. */
export function useMarkRead(channelId: ChannelId): (upTo?: ReadMark<MessageId>) => Promise<unknown> {
  const client = useConvex()
  const { teamId } = useSession()
  return (upTo) =>
    client.mutation(
      api.channels.markRead,
      { teamId, channelId, upTo: upTo?.messageId },
      { optimisticUpdate: (store) => clearCounts(store, teamId, channelId, upTo?.seq) },
    )
}

/**
 * What a mark short of the newest message leaves unread, only the room can count. The read point that the view follows
 * stays the room's, or a refused mark would look like one taken back elsewhere.
 */
function clearCounts(store: OptimisticLocalStore, teamId: TeamId, channelId: ChannelId, seq?: number): void {
  for (const { args, value } of store.getAllQueries(api.channels.unread)) {
    if (args.teamId !== teamId || !value?.some((row) => row.channelId === channelId)) continue
    const rows = value.map((row) => {
      if (row.channelId !== channelId || (seq !== undefined && seq < row.lastSeq)) return row
      return { ...row, readSeq: seq === undefined ? row.lastSeq : row.readSeq, unread: 0, mentions: 0 }
    })
    store.setQuery(api.channels.unread, args, rows)
  }
}
