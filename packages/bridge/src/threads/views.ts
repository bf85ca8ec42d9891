/*
 * Sends the room the content of threads: running updates for those it watches, and one answer for
 * each history or diff request. `watch` remembers the name and subscribes with the adapter if
 * there is one, and `watchAgain` repeats that once the adapters are back. History and diff both go
 * through `read`, which turns a failure or an absent adapter into an `error` field, so that the
 * asker still gets a reply with its `requestId`. Large content is cut to size before it goes out.
 */
import type { Received } from '@varlo/protocol'
import type { ThreadUpdate } from '../adapters/threadTypes'
import { batches, newestThatFit } from './itemSizes'
import { errorText, type ThreadNeeds, tell } from './needs'

const REMOVED_PER_MESSAGE = 500

/** The threads that someone in the room has open. They are remembered through a stop of sharing. */
export class ThreadViews {
  private readonly watched = new Set<string>()

  constructor(private readonly needs: ThreadNeeds) {}

  watch(ref: string): void {
    // Remembered even when there is no control to subscribe with. `watchAgain` makes up for it
    // later.
    this.watched.add(ref)
    this.needs.control()?.watch?.(ref, (update) => this.sendUpdate(ref, update))
  }

  watchAgain(): void {
    // `watch` adds the same name again while the set is being walked. A set ignores that, so the
    // loop still ends.
    for (const ref of this.watched) this.watch(ref)
  }

  unwatch(ref: string): void {
    // The thread may have been watched under another of its names, so all of them are let go.
    for (const name of this.needs.tables.namesOf(ref)) {
      this.watched.delete(name)
      this.needs.control()?.unwatch?.(name)
    }
  }

  clear(): void {
    // The adapter isn't told. `sendUpdate` drops whatever still comes, since the name is gone from
    // the set.
    this.watched.clear()
  }

  async history({ threadRef, requestId, beforeItemId }: Received<'thread_history'>): Promise<void> {
    const page = await this.read(this.needs.control()?.history?.(threadRef, beforeItemId))
    const answer = { type: 'thread_history_page', threadRef: this.needs.tables.threadId(threadRef), requestId } as const
    if ('error' in page) return tell(this.needs, { ...answer, items: [], older: false, error: page.error })
    // What doesn't fit counts as older history: `older` becomes true even if the adapter had
    // nothing before this page.
    const { items, left } = newestThatFit(page.items)
    await tell(this.needs, { ...answer, items, older: page.older || left })
  }

  async diff({ threadRef: ref, requestId, turn }: Received<'thread_diff_request'>): Promise<void> {
    const read = await this.read(this.needs.control()?.diff?.(ref, turn))
    const outcome = 'error' in read ? read : { diff: read.diff, cut: read.cut || undefined }
    await tell(this.needs, { type: 'thread_diff', threadRef: this.needs.tables.threadId(ref), requestId, ...outcome })
  }

  private async read<Answer>(reading: Promise<Answer> | undefined): Promise<Answer | { error: string }> {
    // Sharing is looked at when the read fails, not when it begins, so a read broken off by a stop
    // is reported as `sharing_stopped` and not with the adapter's own error.
    const failed = (error: string) => ({ error: this.needs.sharing.isOn ? error : 'sharing_stopped' })
    return reading ? reading.catch((error) => failed(errorText(error))) : failed('t3_unavailable')
  }

  private sendUpdate(ref: string, { items, removed = [], reset, older }: ThreadUpdate): void {
    const { needs } = this
    // Either may have changed since the subscription was made.
    if (!needs.sharing.isOn || !this.watched.has(ref)) return
    const about = { type: 'thread_items', threadRef: needs.tables.threadId(ref) } as const
    const send = (fields: ThreadUpdate) => tell(needs, { ...about, ...fields })
    // A reset goes out as a single message with the newest items that fit, and `older` tells that
    // some were left out.
    if (reset) {
      const newest = newestThatFit(items)
      void send({ items: newest.items, reset, older: older || newest.left })
      return
    }
    const changed = batches(items)
    // Changed and removed items share messages, and the longer list sets their number. With 2
    // batches and 1200 removals the bound is 2.4, so three messages go out, with 500, 500 and 200
    // removals, the last without changed items.
    for (let index = 0; index < Math.max(changed.length, removed.length / REMOVED_PER_MESSAGE); index++) {
      const gone = removed.slice(index * REMOVED_PER_MESSAGE, (index + 1) * REMOVED_PER_MESSAGE)
      void send({ items: changed[index] ?? [], removed: gone.length > 0 ? gone : undefined })
    }
  }
}
