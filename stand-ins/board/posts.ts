export class Refusal extends Error {
  constructor(
    readonly status: number,
    code: string,
  ) {
    super(code)
  }
}

export interface Attachment {
  id: string
  name: string
  type: string
  size: number
}

export interface Task {
  state: string
  needs: string[]
  result?: string
}

export interface Post {
  id: string
  channel: string
  text: string
  author: { id: string; name: string }
  re?: string
  deleted?: boolean
  attachments: Attachment[]
  task?: Task
}

interface BoardEvent {
  type: string
  cursor: string
  actor: { id: string; name: string }
  /** The post as it is when the event is read, not as it was. */
  message: Post
  payload: object
}

type NewPost = { text: string; channel?: string; re?: string; attachments?: string[] }

const PAGE_SIZE = 100

/** The board's messages and its log of events. An actor's name is its id too. A change of nothing makes no event. */
export class Posts {
  readonly byId = new Map<string, Post>()
  readonly files = new Map<string, Attachment & { bytes: Buffer }>()
  readonly events: BoardEvent[] = []
  readonly onEvent = new Set<() => void>()
  /** Who may change everybody's posts. */
  readonly moderators = new Set<string>()
  /** How many events that a caller has passed come again with each page. */
  repeated = 0
  readonly #reactions = new Map<string, Set<string>>()

  /** Those that aren't deleted, oldest first. */
  list(): Post[] {
    return [...this.byId.values()].filter((post) => !post.deleted)
  }

  get(id: string): Post {
    const post = this.byId.get(id)
    if (!post) throw new Refusal(404, 'not_found')
    return post
  }

  living(id: string): Post {
    if (this.get(id).deleted) throw new Refusal(400, 'message_deleted')
    return this.get(id)
  }

  /** Each as "emoji by actor". */
  reactionsTo(id: string): string[] {
    return [...(this.#reactions.get(id) ?? [])].sort()
  }

  keepFile(name: string, type: string, bytes: Buffer): string {
    const id = `f${this.files.size + 1}`
    this.files.set(id, { id, name, type, size: bytes.length, bytes })
    return id
  }

  post(actor: string, { text, channel = 'dev', re, attachments = [] }: NewPost, task?: Task): Post {
    const post: Post = {
      id: String(this.byId.size + 1),
      channel: re ? this.living(re).channel : channel,
      text,
      author: { id: actor, name: actor },
      re,
      attachments: attachments.map((id) => this.#describe(id)),
      task,
    }
    this.byId.set(post.id, post)
    if (task) this.log('task.created', actor, post, { needs: task.needs })
    this.log('message.posted', actor, post)
    return post
  }

  edit(actor: string, id: string, text: string): void {
    const post = this.#changeable(actor, this.living(id))
    if (post.text === text) return
    post.text = text
    this.log('message.edited', actor, post, { text })
  }

  delete(actor: string, id: string): void {
    const post = this.#changeable(actor, this.get(id))
    if (post.deleted) return
    Object.assign(post, { deleted: true, text: '', attachments: [] })
    this.log('message.deleted', actor, post)
  }

  react(actor: string, id: string, emoji: string, remove = false): void {
    const post = this.living(id)
    const held = this.#reactions.get(id) ?? new Set()
    const reaction = `${emoji} by ${actor}`
    if (held.has(reaction) !== remove) return
    if (remove) held.delete(reaction)
    else this.#reactions.set(id, held.add(reaction))
    this.log(remove ? 'reaction.removed' : 'reaction.added', actor, post, { emoji })
  }

  log(type: string, actor: string, message: Post, details: object = {}): void {
    const cursor = String(this.events.length + 1)
    const payload = { id: message.id, by: { actor, name: actor }, ...details }
    this.events.push({ type, cursor, actor: { id: actor, name: actor }, message, payload })
    for (const wake of this.onEvent) wake()
  }

  pageAfter(channel: string, after: number) {
    const stretch = this.events.slice(after, after + PAGE_SIZE)
    const again = this.events.slice(Math.max(0, after - this.repeated), after)
    const events = [...again, ...stretch].filter((event) => event.message.channel === channel)
    return { events, cursor: String(after + stretch.length) }
  }

  #changeable(actor: string, post: Post): Post {
    if (post.author.id !== actor && !this.moderators.has(actor)) throw new Refusal(403, 'not_the_author')
    return post
  }

  #describe(id: string): Attachment {
    const file = this.files.get(id)
    if (!file) throw new Refusal(400, 'unknown_attachment')
    return { id, name: file.name, type: file.type, size: file.size }
  }
}
