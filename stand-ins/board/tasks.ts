import { type Post, type Posts, Refusal, type Task } from './posts'

type TaskPost = Post & { task: Task }

export interface Claim {
  epoch: number
  token: string
}

/** A task is a post with a state. It waits until all that it needs is completed, and only its claimant completes it. */
export class Tasks {
  readonly byClientId = new Map<string, Post>()
  readonly #claims = new Map<string, Claim>()

  constructor(private readonly posts: Posts) {}

  list(): TaskPost[] {
    return this.posts.list().filter(isTask)
  }

  get(id: string): TaskPost {
    const post = this.posts.get(id)
    if (!isTask(post)) throw new Refusal(404, 'not_a_task')
    return post
  }

  create(actor: string, fields: { text: string; channel?: string; needs?: string[]; id?: string }): Post {
    const { text, channel, needs = [], id: clientId } = fields
    const post =
      this.byClientId.get(clientId ?? '') ??
      this.posts.post(actor, { text, channel }, { state: this.#idleState(needs), needs })
    if (clientId) this.byClientId.set(clientId, post)
    return post
  }

  setNeeds(actor: string, id: string, needs: string[]): void {
    const post = this.get(id)
    if (needs.some((need) => this.#leadsTo(need, id))) throw new Refusal(400, 'cycle')
    if (String(needs.toSorted()) === String(post.task.needs.toSorted())) return
    post.task.needs = needs
    this.posts.log('task.needs_changed', actor, post, { needs })
    this.#settle(actor)
  }

  /** The same token again gets the same claim. */
  claim(actor: string, id: string, token: string): Claim {
    const { state } = this.get(id).task
    const last = this.#claims.get(id)
    if (state === 'claimed' && last?.token === token) return last
    if (state !== 'ready') throw new Refusal(409, 'not_claimable')
    const claim = { epoch: (last?.epoch ?? 0) + 1, token }
    this.#claims.set(id, claim)
    this.move(actor, id, 'claimed', 'claimed', { epoch: claim.epoch })
    return claim
  }

  complete(actor: string, id: string, claim: Claim, result: string): void {
    this.#requireClaim(id, claim).task.result = result
    this.move(actor, id, 'completed', 'completed', { epoch: claim.epoch, result })
  }

  release(actor: string, id: string, claim: Claim): void {
    this.#requireClaim(id, claim)
    this.move(actor, id, 'released', 'ready', { epoch: claim.epoch })
  }

  reopen(actor: string, id: string): void {
    this.get(id).task.result = undefined
    this.move(actor, id, 'reopened', 'ready')
  }

  /** Any step, also those that the bridge only reads, such as `blocked` or `expired`. */
  move(actor: string, id: string, step: string, state: string, details: object = {}): void {
    const post = this.get(id)
    post.task.state = state
    this.posts.log(`task.${step}`, actor, post, details)
    this.#settle(actor)
  }

  #settle(actor: string): void {
    for (const post of this.list()) {
      const { state, needs } = post.task
      if (!['ready', 'waiting'].includes(state) || state === this.#idleState(needs)) continue
      post.task.state = this.#idleState(needs)
      if (post.task.state === 'ready') this.posts.log('task.ready', actor, post)
    }
  }

  #idleState(needs: string[]): string {
    return needs.every((need) => this.get(need).task.state === 'completed') ? 'ready' : 'waiting'
  }

  #leadsTo(from: string, id: string): boolean {
    return from === id || this.get(from).task.needs.some((need) => this.#leadsTo(need, id))
  }

  #requireClaim(id: string, { epoch, token }: Claim): TaskPost {
    const post = this.get(id)
    const held = post.task.state === 'claimed' ? this.#claims.get(id) : undefined
    if (held?.epoch !== epoch || held.token !== token) throw new Refusal(409, 'claim_lost')
    return post
  }
}

function isTask(post: Post): post is TaskPost {
  return post.task !== undefined
}
