import type { Run } from '../run'
import type { MessageView } from '../sides/room'

const MAX_TRIES_AHEAD = 8

/** A new message that the board hasn't taken yet. */
export interface UnsentPost {
  view: MessageView
  /** While the board answered others. */
  tries: number
}

/** For a message that waits for an earlier one, whose failure has been told. */
export class NotYet extends Error {}

/** Posts a message unless an earlier one of its thread is still to come, so that the board gets them in order. */
export async function postInTurn({ unsentPosts, troubles }: Run, view: MessageView, post: () => Promise<void>) {
  const own = { view, tries: unsentPosts.get(view.messageId)?.tries ?? 0 }
  unsentPosts.set(view.messageId, own)
  if ([...unsentPosts.values()].some((other) => holdsUp(other, view))) throw new NotYet()
  try {
    await post()
    unsentPosts.delete(view.messageId)
  } catch (error) {
    if (!troubles.isBoardDown) own.tries++
    throw error
  }
}

/** One that fails again and again by itself lets the others pass. */
function holdsUp({ view: other, tries }: UnsentPost, view: MessageView): boolean {
  if (tries >= MAX_TRIES_AHEAD) return false
  if (other.messageId === view.replyTo) return true
  return other.replyTo === view.replyTo && (other.postedAt ?? 0) < (view.postedAt ?? 0)
}
