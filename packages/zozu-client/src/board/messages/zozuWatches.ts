import type { ZozuApiError } from '../../errors'
import type { Following, Run } from '../run'
import { pacedWatch } from '../sides/pacedWatch'
import { type MessageView, type Room, readMessage, readMessages, readThreads, WINDOW_SIZE } from '../sides/room'
import type { MessageRecord } from '../state/memory'
import { confirmChannelAccess, readChannel, stopIfAccessIsLost } from './channelAccess'
import { messagesSinceHighWater, reachesHighWater, syncHighWaterFromObserved } from './highWater'
import { NotYet } from './outbox'
import { forgetZozuMessage, stopWatch } from './records'
import { deleteBoardMessageForRecord } from './zozuChanges'
import { forwardZozuMessage, staysInRoom } from './zozuPosts'

/**
 * Follows the room: the channel's newest messages, the replies of every mirrored root, and each root that scrolled out.
 * Of the threads that the board doesn't have, it follows those that get new replies.
 */
export class ZozuWatches implements Following {
  /** Until then the board's missed events are replayed, and a view of the room would be judged by outdated records. */
  #isLive = false
  readonly #unwatchChannel: (() => void)[] = []
  readonly #watchMessage: Room['watch']

  constructor(private readonly run: Run) {
    this.#watchMessage = pacedWatch(run.room)
  }

  /** Sends what was written in the room while nobody watched. It must run on the room's chain. */
  async catchUp(): Promise<void> {
    await this.#forwardAll(await readChannel(this.run, () => messagesSinceHighWater(this.run)))
    this.#noteListDone()
  }

  start(): void {
    this.#isLive = true
    this.#watchChannel('messages.list', (result) => this.#takeChannel(readMessages(result)))
    this.#watchChannel('messages.unreadThreads', async (result) => this.#followOthers(readThreads(result)))
    for (const { varloMessageId, varloParentId, hardDeleted } of this.#newestFirst()) {
      if (!hardDeleted) this.watchRepliesFor(varloParentId ?? varloMessageId)
    }
  }

  #watchChannel(fn: string, take: (result: unknown) => Promise<void>): void {
    const { run } = this
    const onError = (error: ZozuApiError) => {
      stopIfAccessIsLost(run, error)
      run.report(error)
    }
    const args = { channelId: run.options.varloChannelId, limit: WINDOW_SIZE }
    this.#unwatchChannel.push(run.room.watch(fn, args, (result) => run.enqueue(() => take(result)), onError))
  }

  stop(): void {
    const { replyUnwatches, scrolledRootUnwatches } = this.run
    for (const unwatch of [...this.#unwatchChannel, ...replyUnwatches.values(), ...scrolledRootUnwatches.values()]) {
      unwatch()
    }
  }

  watchRepliesFor(rootId: string): void {
    const { run } = this
    if (!this.#isLive || run.isStopped || run.replyUnwatches.has(rootId)) return
    const unwatch = this.#watchMessage(
      'messages.replies',
      { messageId: rootId },
      (result) => run.enqueue(() => this.#takeReplies(rootId, readMessages(result))),
      this.#whenGone(() => {
        stopWatch(run.replyUnwatches, rootId)
        run.enqueue(() => this.#takeLostThread(rootId))
      }),
    )
    run.replyUnwatches.set(rootId, unwatch)
  }

  lookAgain({ varloMessageId }: MessageRecord): void {
    if (!this.#isLive) return
    this.run.failedZozuIds.add(varloMessageId)
    this.#scheduleRetry()
  }

  async #takeChannel(views: MessageView[]): Promise<void> {
    const { run } = this
    const isFull = views.length >= WINDOW_SIZE
    // After a lost connection, more may have been written than the window holds.
    if (isFull && !reachesHighWater(run, views)) await this.catchUp()
    await this.#forwardAll(views)
    this.#followOthers(views)
    const listed = new Set(views.map((view) => view.messageId))
    for (const messageId of listed) stopWatch(run.scrolledRootUnwatches, messageId)
    for (const record of this.#newestFirst()) {
      const id = record.varloMessageId
      if (record.varloParentId || record.deleted || listed.has(id) || run.scrolledRootUnwatches.has(id)) continue
      // In a full window it may only have scrolled out. Its own watch tells, now and from now on.
      if (isFull) this.#watchScrolledRoot(id)
      else await this.#check(id)
    }
    this.#noteListDone()
  }

  #followOthers(roots: MessageView[]): void {
    const after = this.run.memory.zozuRepliesAfter ?? 0
    for (const root of roots) {
      if ((root.lastReplyAt ?? 0) > after && staysInRoom(this.run, root)) this.watchRepliesFor(root.messageId)
    }
  }

  async #takeReplies(rootId: string, views: MessageView[]): Promise<void> {
    await this.#forwardAll(views)
    const listed = new Set(views.map((view) => view.messageId))
    for (const { varloMessageId, deleted } of this.run.memory.repliesByRoot.get(rootId) ?? []) {
      if (!deleted && !listed.has(varloMessageId)) await this.#check(varloMessageId)
    }
    this.#noteListDone()
  }

  async #takeLostThread(rootId: string): Promise<void> {
    await this.#takeReplies(rootId, [])
    await this.#check(rootId)
  }

  #watchScrolledRoot(messageId: string): void {
    const { run } = this
    if (run.isStopped) return
    const take = (view?: MessageView) => run.enqueue(() => (view ? this.#forwardAll([view]) : this.#check(messageId)))
    const onUpdate = (result: unknown) => take(readMessage(result))
    run.scrolledRootUnwatches.set(
      messageId,
      this.#watchMessage('messages.get', { messageId }, onUpdate, this.#whenGone(take)),
    )
  }

  #newestFirst(): MessageRecord[] {
    return [...this.run.memory.byVarloId.values()].reverse()
  }

  #whenGone(act: () => void): (error: ZozuApiError) => void {
    return (error) => (error.code === 'not_found' ? act() : this.run.report(error))
  }

  async #forwardAll(views: MessageView[]): Promise<void> {
    for (const view of views) await this.#attempt(view.messageId, () => forwardZozuMessage(this.run, view))
  }

  /** Reads a message that a list lacks, or that failed, and brings the board up to what has become of it. */
  #check(messageId: string): Promise<void> {
    const { run } = this
    return this.#attempt(messageId, async () => {
      if (run.memory.byVarloId.get(messageId)?.deleted) return
      const view = await run.room.message(messageId)
      if (view) return forwardZozuMessage(run, view)
      await confirmChannelAccess(run)
      const record = run.memory.byVarloId.get(messageId)
      if (record) await deleteBoardMessageForRecord(run, record, true)
      else forgetZozuMessage(run, messageId)
    })
  }

  /** A message that fails holds up no other, and keeps the high-water mark where it is. */
  async #attempt(messageId: string, work: () => Promise<void>): Promise<void> {
    const { run } = this
    if (run.isStopped) return
    run.failedZozuIds.delete(messageId)
    try {
      await work()
      run.troubles.succeeded(messageId)
    } catch (error) {
      run.failedZozuIds.add(messageId)
      if (!(error instanceof NotYet)) run.troubles.failed(messageId, error)
      this.#scheduleRetry()
    }
  }

  #scheduleRetry(): void {
    const { run } = this
    run.zozuRetry.schedule(() =>
      run.enqueue(async () => {
        for (const messageId of [...run.failedZozuIds]) await this.#check(messageId)
        this.#noteListDone()
      }),
    )
  }

  #noteListDone(): void {
    if (this.run.failedZozuIds.size === 0) this.run.zozuRetry.reset()
    syncHighWaterFromObserved(this.run)
  }
}
