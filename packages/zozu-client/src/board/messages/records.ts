import type { Run } from '../run'
import type { MessageRecord } from '../state/memory'

/** What every sync event about a mirrored message says. */
export function about({ boardMessageId, varloMessageId, author }: MessageRecord) {
  return { boardMessageId, varloMessageId, author, text: '' }
}

export function noteEditedAt(record: MessageRecord, editedAt: number | undefined): void {
  if (editedAt !== undefined) record.lastObservedZozuEditedAt = Math.max(editedAt, record.lastObservedZozuEditedAt ?? 0)
}

/** A message that isn't `hardDeleted` stays in the room as a placeholder, and its replies live on. */
export function markRecordDeleted(run: Run, record: MessageRecord, hardDeleted: boolean): void {
  record.deleted = true
  if (hardDeleted) record.hardDeleted = true
  forgetZozuMessage(run, record.varloMessageId)
  stopWatch(run.scrolledRootUnwatches, record.varloMessageId)
  if (hardDeleted) stopWatch(run.replyUnwatches, record.varloMessageId)
  run.save()
}

export function forgetZozuMessage(run: Run, messageId: string): void {
  run.failedZozuIds.delete(messageId)
  run.preparedZozuUploads.delete(messageId)
  run.unsentPosts.delete(messageId)
}

export function stopWatch(unwatches: Map<string, () => void>, messageId: string): void {
  unwatches.get(messageId)?.()
  unwatches.delete(messageId)
}
