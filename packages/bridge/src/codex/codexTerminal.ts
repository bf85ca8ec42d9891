import { type DrainResult, isRecord } from '@varlo/protocol'
import { CodexAppServer, readThread } from '@varlo/protocol/node/codexAppServer'
import {
  type DeliveryHost,
  deliveryLoop,
  type Follower,
  type PutOutcome,
  pause,
  settleStep,
} from '../runMessages/follower'
import { KeptConnection } from '../runMessages/keptConnection'
import { findThread, isInThread, isOwnThread, type Message, putMessage, runningTurn } from './threadCalls'

const ARRIVAL_WAIT_MS = 3000
const ARRIVAL_LOOK_MS = 500
const BOUND_MAX = 8

export type CodexHost = DeliveryHost & { failed(): void }
type Sent = { threadId: string; message: Message }

/** Puts the room's messages into the session on a terminal's own app server: into its running turn, or as a new one. */
export class CodexTerminal implements Follower {
  /** The threads that the session was in, the current one last. */
  private bound: string[] = []
  private followed: { server: CodexAppServer; threadId: string } | undefined
  /** Codex took these, but drops what its model hasn't read yet when the turn is cut short. */
  private readonly unread = new Set<Sent>()
  private readonly maybeDropped = new Set<Sent>()
  private readonly delivery = deliveryLoop(() => this.step())
  private readonly connection = new KeptConnection((onClose) =>
    CodexAppServer.open(this.socket, undefined, { onClose, onNotification: (...notice) => this.notice(...notice) }),
  )

  constructor(
    private readonly socket: string,
    /** Of the server, which leads a process group. */
    readonly pid: number | undefined,
    private readonly host: CodexHost,
  ) {
    // No hook tells of a new conversation before its first prompt, so the connection has to be there to hear of it.
    this.connection.get().catch(() => {})
  }

  bind(threadId: string): void {
    const isNew = threadId !== this.thread
    this.remember(threadId)
    void this.follow()
    if (isNew) this.kick()
  }

  kick(): void {
    this.delivery.kick()
  }

  close(): void {
    this.delivery.stop()
    this.connection.close()
  }

  private get thread(): string | undefined {
    return this.bound.at(-1)
  }

  private remember(threadId: string): void {
    this.bound = [...this.bound.filter((id) => id !== threadId), threadId].slice(-BOUND_MAX)
  }

  /** Only a connection that follows a thread hears of its turns. That fails until the thread has a first message. */
  private async follow(): Promise<void> {
    const threadId = this.thread
    try {
      const server = await this.connection.get()
      if (!threadId || (this.followed?.server === server && this.followed.threadId === threadId)) return
      await server.call('thread/resume', { threadId, excludeTurns: true })
      this.followed = { server, threadId }
    } catch {
      // The next hook or delivery tries again.
    }
  }

  private notice(method: string, params: unknown): void {
    const { thread, threadId, turn } = isRecord(params) ? params : {}
    if (method === 'thread/started' && isRecord(thread) && typeof thread.id === 'string' && isOwnThread(thread)) {
      this.bind(thread.id)
    }
    if (method !== 'turn/completed' || !isRecord(turn)) return
    // Codex has no hook for this.
    if (turn.status === 'failed' && threadId === this.thread) this.host.failed()
    for (const sent of this.unread) {
      if (sent.threadId !== threadId) continue
      this.unread.delete(sent)
      if (turn.status !== 'completed') this.maybeDropped.add(sent)
    }
    if (this.maybeDropped.size > 0) this.kick()
  }

  private async step(): Promise<DrainResult> {
    const [dropped] = this.maybeDropped
    if (!dropped && !this.host.waiting()) return 'done'
    const server = await this.connection.get()
    const target = await this.target(server)
    if (!target) return 'done'
    const named = this.thread
    const turnId = await runningTurn(server, target)
    if (dropped) return this.putAgain(server, target, turnId, dropped)

    const handed = await this.host.claim(turnId ? 'mid_task' : 'next_turn')
    if (!handed) return this.host.waiting() ? 'retry' : 'done'
    if (!this.connection.isClosed && named === this.thread) {
      return settleStep(this.host, handed, await this.put(server, target, turnId, handed))
    }
    this.host.settle(handed.ack, 'released')
    return 'more'
  }

  private async target(server: CodexAppServer): Promise<string | undefined> {
    const { thread } = this
    if (thread && !(await readThread(server, thread)).ephemeral) return thread
    // A side conversation is thrown away when the person leaves it, so messages go to the one that they came from.
    for (const earlier of this.bound.slice(0, -1).reverse()) {
      const read = await readThread(server, earlier).catch(() => undefined)
      if (read && !read.ephemeral) return earlier
    }
    const found = await findThread(server)
    if (thread) return found
    if (found && !this.thread) this.remember(found)
    return this.thread
  }

  private async putAgain(server: CodexAppServer, target: string, turnId: string | undefined, dropped: Sent) {
    const wasRead = await isInThread(server, dropped.threadId, dropped.message.text)
    if (!wasRead && (await this.put(server, target, turnId, dropped.message)) === 'released') return 'retry'
    this.maybeDropped.delete(dropped)
    return 'more'
  }

  private async put(
    server: CodexAppServer,
    threadId: string,
    turnId: string | undefined,
    message: Message,
  ): Promise<PutOutcome> {
    const sent = { threadId, message }
    // Before the call: the turn's end may overtake its answer.
    this.unread.add(sent)
    const put = await putMessage(server, threadId, turnId, message)
    if (put && (put.isAnswered || (await this.arrives(sent)))) {
      // That end belonged to an earlier turn than the one which this has started.
      if (put.how === 'next_turn' && this.maybeDropped.delete(sent)) this.unread.add(sent)
      await this.follow()
      return put.how
    }
    this.unread.delete(sent)
    this.maybeDropped.delete(sent)
    return put ? 'unsure' : 'released'
  }

  private async arrives({ threadId, message }: Sent): Promise<boolean> {
    const look = async () => isInThread(await this.connection.get(), threadId, message.text)
    for (const end = Date.now() + ARRIVAL_WAIT_MS; !this.connection.isClosed; await pause(ARRIVAL_LOOK_MS)) {
      if (await look().catch(() => false)) return true
      if (Date.now() >= end) break
    }
    return false
  }
}
