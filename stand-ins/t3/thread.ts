import { randomUUID } from 'node:crypto'
import { EventEmitter } from 'node:events'
import type { Repository } from './repository'
import { takeSteps } from './steps'

// biome-ignore lint/suspicious/noExplicitAny: what a client sends is taken on trust, and a fault in it fails the test
export type Json = Record<string, any>

export type Turn = { id: string; status: string; life: AbortController }
type Request = { id: string; kind: string; status: string; responseCapability: Json; decision?: string; answers?: Json }

/** One conversation. It tells of `change` (its row in the shell) and `event` (for those who follow it). */
export class Thread extends EventEmitter {
  readonly items: Json[] = []
  readonly runs: Turn[] = []
  readonly requests: Request[] = []
  /** The repository's tree after each turn, from before the first. */
  readonly trees: string[]
  /** Every message that it was sent. */
  readonly heard: Json[] = []
  readonly record: Json
  /** What it does with a message that names no steps. */
  onMessage = ''
  private readonly checkpoints: Json[] = []
  private readonly queued: Json[] = []

  constructor(
    record: Json,
    readonly repository: Repository,
    private readonly steers: boolean,
  ) {
    super()
    this.record = {
      status: 'idle',
      activeRunId: null,
      pendingRuntimeRequest: null,
      archivedAt: null,
      deletedAt: null,
      ...record,
    }
    this.trees = [repository.snapshot()]
  }

  get id(): string {
    return this.record.id
  }

  get activeTurn(): Turn | undefined {
    return this.runs.find(({ id }) => id === this.record.activeRunId)
  }

  change(fields: Json): void {
    Object.assign(this.record, fields, { updatedAt: new Date().toISOString() })
    this.emit('change')
  }

  /** A message as it is typed in T3 Code, or sent by a client. */
  say(text: string, { dispatchMode, ...message }: Json = {}): void {
    this.heard.push({ text, dispatchMode, ...message })
    const sent = {
      type: 'user_message',
      text,
      messageId: message.messageId ?? randomUUID(),
      attachments: message.attachments,
    }
    if (dispatchMode?.type === 'steer_active') this.add(sent)
    else if (this.activeTurn) this.queued.push(sent)
    else void this.takeTurn(sent)
    this.emit('heard')
  }

  add(fields: Json): Json {
    const common = { id: randomUUID(), ordinal: this.items.length + 1, runId: this.record.activeRunId }
    const item = { ...common, status: 'completed', startedAt: new Date().toISOString() }
    this.items.push(item)
    return this.update(item, fields)
  }

  update(item: Json, fields: Json): Json {
    this.tell('turn-item.updated', Object.assign(item, fields))
    return item
  }

  /** Waits until someone responds. */
  async ask(kind: string, item: Json): Promise<Request> {
    const request: Request = { id: randomUUID(), kind, status: 'pending', responseCapability: { type: 'live' } }
    this.requests.push(request)
    this.tell('runtime-request.updated', request)
    this.add({ ...item, requestId: request.id })
    this.change({ status: 'waiting', pendingRuntimeRequest: { id: request.id, kind } })
    await new Promise((resolve) => this.once(request.id, resolve))
    return request
  }

  respond(requestId: string, response: Partial<Request>): void {
    const request = this.requests.find(({ id, status }) => id === requestId && status === 'pending')
    if (!request) throw new Error('No such pending request.')
    this.tell('runtime-request.updated', Object.assign(request, { status: 'resolved' }, response))
    this.change({ status: 'running', pendingRuntimeRequest: null })
    this.emit(requestId)
  }

  interrupt(): void {
    const turn = this.activeTurn
    if (!turn) return
    turn.life.abort()
    const { pendingRuntimeRequest: pending } = this.record
    if (pending) this.respond(pending.id, { status: 'cancelled' })
    this.add({ type: 'run_interrupt_result', message: 'The turn was interrupted.' })
    this.queued.length = 0
    this.endTurn(turn, 'interrupted')
  }

  rollBack(): void {
    const turn = this.runs.findLast(({ status }) => status !== 'rolled_back')
    if (turn) this.setStatus(turn, 'rolled_back')
  }

  projection(): Json {
    const { providerInstanceId } = this.record
    const turns = { supportsActiveSteering: this.steers, activeSteeringInterruptsTools: false }
    return {
      thread: this.record,
      turnItems: this.items,
      runs: this.runs.map(({ id, status }) => ({ id, status, activeAttemptId: `${id}-1`, providerThreadId: 'own' })),
      runtimeRequests: this.requests,
      checkpoints: this.checkpoints,
      providerTurns: this.runs.map(({ id, status }) => ({ runAttemptId: `${id}-1`, status })),
      providerThreads: [{ id: 'own', providerSessionId: 'session' }],
      providerSessions: [{ id: 'session', providerInstanceId, capabilities: { turns } }],
    }
  }

  private async takeTurn(message: Json): Promise<void> {
    const turn = { id: randomUUID(), status: 'running', life: new AbortController() }
    this.runs.push(turn)
    this.change({ status: 'running', activeRunId: turn.id })
    this.add(message)
    const failure = await takeSteps(this, message.text, turn.life.signal).catch((error: Error) => error)
    if (turn.life.signal.aborted) return
    if (failure) this.add({ type: 'error', failure: { message: failure.message } })
    this.endTurn(turn, failure ? 'failed' : 'completed')
    const next = this.queued.shift()
    if (next) await this.takeTurn(next)
  }

  private endTurn(turn: Turn, status: string): void {
    const [before = '', after] = [this.trees.at(-1), this.repository.snapshot()]
    const checkpoint = { id: randomUUID(), appRunOrdinal: this.trees.push(after) - 1 }
    if (before !== after) {
      this.add({ type: 'checkpoint', checkpointId: checkpoint.id, files: this.repository.changedFiles(before, after) })
    }
    this.checkpoints.push(checkpoint)
    this.tell('checkpoint.captured', checkpoint)
    this.setStatus(turn, status)
    this.change({ status, activeRunId: null })
  }

  private setStatus(turn: Turn, status: string): void {
    turn.status = status
    this.tell('run.updated', { id: turn.id, status })
  }

  private tell(type: string, payload: Json): void {
    this.emit('event', { type, payload })
  }
}
