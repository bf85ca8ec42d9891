/*
 * Wraps the room's client for the bridge and checks what it answers. Requests go through
 * `#inTime`, which bounds them by a time limit and the run's signal; those sent with `#ask` also
 * have the client hold the answer against a validator, while `call` hands back an unchecked result
 * for the `read…` functions to sift. Watches take a separate path through the query function given
 * to the constructor. The error helpers at the end sort failures by their code, so that callers
 * can tell a lasting refusal from one worth another try.
 */
import { fitsLoosely } from '@varlo/protocol/shapes'
import { type GenericValidator, type Infer, v } from 'convex/values'
import { type Args, teamArg, type ZozuClient } from '../../client/zozuClient'
import { ZozuApiError } from '../../errors'
import { timeForBytes, withinLimit } from './timeLimit'

/**
 * Also the page size with which `messagesBackTo` walks back through a channel, so its
 * `isFarEnough` sees at most this many messages at a time if the room keeps to the limit.
 */
export const WINDOW_SIZE = 50

const text = v.optional(v.string())
const number = v.optional(v.number())

/**
 * `index` is what `download` uses to ask for the file, together with the id of its message; there
 * is no id of its own.
 */
const vAttachment = v.object({ index: v.number(), name: v.string(), contentType: text, size: number })

const vMessage = v.object({
  messageId: v.string(),
  replyTo: text,
  postedAt: number,
  editedAt: number,
  deletedAt: number,
  body: v.string(),
  format: text,
  /** On a line that the room wrote itself, which has no text to mirror. */
  system: v.optional(v.any()),
  author: v.optional(v.object({ name: text })),
  asRun: v.optional(v.object({ label: text })),
  addressedRuns: v.optional(v.array(v.object({ runId: v.string(), label: v.string() }))),
  attachments: v.optional(v.array(vAttachment)),
  reactions: v.optional(v.array(v.object({ emoji: v.string(), count: v.number(), mine: v.boolean() }))),
  /** On the first message of a thread. */
  lastReplyAt: number,
})

const vMessages = v.array(vMessage)
const vThreads = v.object({ page: v.array(v.object({ message: vMessage })) })
/**
 * `continueCursor` may be null or empty; `messagesBackTo` takes both as the end.
 */
const vPage = v.object({ page: vMessages, isDone: v.boolean(), continueCursor: v.union(v.string(), v.null()) })

const vTask = v.object({
  taskId: v.string(),
  title: v.string(),
  description: text,
  column: v.string(),
  closedAt: number,
  private: v.optional(v.boolean()),
  needs: v.optional(v.array(v.object({ taskId: v.string(), closed: v.boolean() }))),
})

const vMembers = v.array(v.object({ memberId: v.string(), name: v.string() }))

/** Only an agent's key can lack scopes. */
const vMe = v.object({
  lacksScopes: v.optional(v.array(v.string())),
  addedBy: v.optional(v.object({ name: v.string() })),
})

export type ZozuAttachment = Infer<typeof vAttachment>
export type MessageView = Infer<typeof vMessage>
export type TaskCard = Infer<typeof vTask>
export type TaskNeed = NonNullable<TaskCard['needs']>[number]
export type Watch = ZozuClient['watch']

/** The room as the bridge uses it: every call names the team, has a time limit and ends with the run. */
export class Room {
  constructor(
    private readonly client: ZozuClient,
    private readonly watchQuery: Watch,
    private readonly teamId: string | undefined,
    private readonly signal: AbortSignal,
    private readonly answerWaitMs: number,
  ) {}

  /**
   * The answer is unchecked, so a caller has to pass it through a reader such as `readMessages`.
   * `args` is spread last and would win over the team if it named the same key.
   */
  call(fn: string, args: Args): Promise<unknown> {
    return this.#inTime((signal) => this.client.call(fn, { ...teamArg(this.teamId), ...args }, signal))
  }

  /** Answers the new id. */
  create(fn: 'messages.post' | 'tasks.create', args: Args): Promise<string> {
    return this.#ask(fn, args, v.string())
  }

  /**
   * Has no time limit, since a watch stays open. The function returned by `watchQuery` ends it,
   * and `pacedWatch` relies on getting that back. Results arrive unchecked, as with `call`.
   */
  watch(fn: string, args: Args, onUpdate: (result: unknown) => void, onError: (error: ZozuApiError) => void) {
    return this.watchQuery(fn, { ...teamArg(this.teamId), ...args }, onUpdate, onError)
  }

  me(): Promise<Infer<typeof vMe>> {
    return this.#ask('members.me', {}, vMe)
  }

  async memberNames(): Promise<Map<string, string>> {
    const members = await this.#ask('teams.members', {}, vMembers)
    return new Map(members.map(({ memberId, name }) => [memberId, name]))
  }

  /** Null for a message that is gone, and just as well for one that the bridge may no longer read. */
  async message(messageId: string): Promise<MessageView | null> {
    try {
      // A message can be reported gone in two ways, as a null answer or as a `not_found` error,
      // and both end up as null. Other failures are thrown on, so that a lost connection isn't
      // taken for a deletion.
      return await this.#ask('messages.get', { messageId }, v.union(vMessage, v.null()))
    } catch (error) {
      if (hasAnyCode(error, 'not_found')) return null
      throw error
    }
  }

  /**
   * A row of another form is dropped and the rest are kept, whereas `messagesBackTo` has the whole
   * answer checked by `#ask`.
   */
  async messages(fn: 'messages.list' | 'messages.replies', args: Args): Promise<MessageView[]> {
    return readMessages(await this.call(fn, args))
  }

  /** The channel from the first page that `isFarEnough` to its newest message, oldest first. */
  async messagesBackTo(channelId: string, isFarEnough: (page: MessageView[]) => boolean): Promise<MessageView[]> {
    // Keyed by id, because a message posted between two requests can shift the pages and make one
    // message turn up twice. It keeps its first place but takes the later view.
    const found = new Map<string, MessageView>()
    const followed = new Set<string | null>()
    // Starts from null, the newest page. A cursor that was followed before ends the loop, so a
    // server that repeats one can't keep it going for ever; an empty cursor becomes null, which
    // has been followed already.
    for (let cursor: string | null = null; !followed.has(cursor); ) {
      followed.add(cursor)
      const args: Args = { channelId, cursor, limit: WINDOW_SIZE }
      const answer = await this.#ask('messages.list', args, v.union(vMessages, vPage))
      // A plain array has no further pages. It is returned in its own order, without the reversal
      // that pages get at the end.
      if (Array.isArray(answer)) return answer
      for (const view of answer.page) found.set(view.messageId, view)
      // Checked after the page is added, so the page that is far enough is part of the result,
      // whole.
      if (answer.isDone || answer.page.length === 0 || isFarEnough(answer.page)) break
      cursor = answer.continueCursor || null
    }
    // Pages run from new to old: [m5, m4] and then [m3, m2] come out as m2, m3, m4, m5.
    return [...found.values()].reverse()
  }

  async task(taskId: string): Promise<TaskCard> {
    const task = await this.#ask('tasks.get', { taskId }, v.union(vTask, v.null()))
    // Turns a null answer into the error code that `isAccessRefusal` and `isPermanentZozuError`
    // know, so callers need only one way to handle a missing task.
    if (!task) throw new ZozuApiError('not_found', 404, `Task ${taskId} is no longer in the room.`)
    return task
  }

  async tasks(args: Args): Promise<TaskCard[]> {
    return readTasks(await this.call('tasks.board', args))
  }

  upload(bytes: Uint8Array<ArrayBuffer>, name: string, contentType: string) {
    return this.#inTime(
      (signal) => this.client.upload(bytes, name, contentType, { teamId: this.teamId, signal }),
      bytes.length,
    )
  }

  /**
   * The limit grows with the attachment's stated size: 5,000,000 bytes add 50,000 ms. Without a
   * size nothing is added, and the usual wait has to do for the whole file.
   */
  download(messageId: string, { index, size = 0 }: ZozuAttachment, maxBytes: number) {
    return this.#inTime(
      (signal) => this.client.downloadAttachment(messageId, index, { maxBytes, teamId: this.teamId, signal }),
      size,
    )
  }

  #ask<Shape extends GenericValidator>(fn: string, args: Args, shape: Shape): Promise<Infer<Shape>> {
    return this.#inTime((signal) => this.client.ask(fn, { ...teamArg(this.teamId), ...args }, shape, signal))
  }

  #inTime<T>(request: (signal: AbortSignal) => Promise<T>, bytes = 0): Promise<T> {
    return withinLimit(this.signal, this.answerWaitMs + timeForBytes(bytes), request)
  }
}

export function readMessage(result: unknown): MessageView | undefined {
  return fitsLoosely(vMessage, result) ? result : undefined
}

export function readMessages(result: unknown): MessageView[] {
  return Array.isArray(result) ? result.filter((row) => fitsLoosely(vMessage, row)) : []
}

/** The first messages of threads with unread replies, the latest reply first. */
export function readThreads(result: unknown): MessageView[] {
  // The page is checked as a whole, so one that doesn't fit gives no threads, unlike the row by
  // row sifting in `readMessages`.
  return fitsLoosely(vThreads, result) ? result.page.map(({ message }) => message) : []
}

/** A private task belongs to one conversation, and isn't for everyone on the board to read. */
export function readTasks(result: unknown): TaskCard[] {
  return Array.isArray(result) ? result.filter((row) => fitsLoosely(vTask, row) && !row.private) : []
}

/**
 * Errors of other classes, such as a timeout from `withinLimit`, have no code to compare and give
 * false.
 */
export function hasAnyCode(error: unknown, ...codes: string[]): boolean {
  return error instanceof ZozuApiError && codes.includes(error.code)
}

export function isAccessRefusal(error: unknown): boolean {
  return hasAnyCode(error, 'not_found', 'forbidden', 'unauthenticated')
}

/**
 * `unauthenticated` is left out, though `isAccessRefusal` counts it. `forbidden` is in, but
 * `isForWantOfScope` can still find that it will pass once a scope is granted.
 */
export function isPermanentZozuError(error: unknown): boolean {
  return hasAnyCode(error, 'invalid', 'too_large', 'forbidden', 'not_found', 'conflict')
}
