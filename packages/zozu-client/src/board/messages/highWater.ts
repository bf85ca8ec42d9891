import type { Run } from '../run'
import type { MessageView } from '../sides/room'

// The high-water mark is the newest top-level room message with no failure before it. A catch-up reads back to it.

export function noteProcessedTopLevelZozuMessage(run: Run, { messageId, postedAt, replyTo }: MessageView): void {
  if (replyTo || postedAt === undefined || postedAt < (run.maxObservedTopLevel?.postedAt ?? 0)) return
  run.maxObservedTopLevel = { postedAt, messageId }
}

/** After a whole list only: in the middle of one, an older message may be still to come. */
export function syncHighWaterFromObserved(run: Run): void {
  const { memory, maxObservedTopLevel: newest } = run
  if (!newest || run.failedZozuIds.size > 0 || run.isStopped) return
  if (newest.postedAt < (memory.zozuHighWaterAt ?? 0) || newest.messageId === memory.zozuHighWaterId) return
  memory.zozuHighWaterAt = newest.postedAt
  memory.zozuHighWaterId = newest.messageId
  run.save()
}

export function reachesHighWater({ memory }: Run, views: MessageView[]): boolean {
  const boundary = memory.zozuHighWaterAt ?? memory.zozuBaselineAt ?? 0
  return views.some(({ messageId, postedAt = boundary }) => messageId === memory.zozuHighWaterId || postedAt < boundary)
}

export function messagesSinceHighWater(run: Run): Promise<MessageView[]> {
  return run.room.messagesBackTo(run.options.varloChannelId, (page) => reachesHighWater(run, page))
}
