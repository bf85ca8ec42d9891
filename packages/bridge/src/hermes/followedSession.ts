import { isRecord } from '@varlo/protocol/isRecord'
import { inTheTerminal, type RunUpdate } from '../adapters'
import type { HermesConnection, HermesEvent } from './hermesConnection'

type Fields = Record<string, unknown>

/** One session on one connection: where its events stand, and whether a turn runs. */
export class FollowedSession {
  isRunning: boolean
  generation = 0
  private cursor: { epoch: string; seq: number } | undefined

  /** `snapshot` is the answer to `session.resume`. */
  constructor(
    readonly id: string,
    readonly connection: HermesConnection,
    private readonly snapshot: Fields,
  ) {
    const { replay_epoch: epoch, last_sequence: seq, running, execution_generation } = snapshot
    if (typeof epoch === 'string' && isSequence(seq)) this.cursor = { epoch, seq }
    if (typeof execution_generation === 'number') this.generation = execution_generation
    this.isRunning = running === true
  }

  /** What the session does, given the events that came during the call. `idle` only when that is certain. */
  catchUp(events: HermesEvent[]): RunUpdate | 'idle' | undefined {
    const { prompts, running } = this.snapshot
    const prompt: unknown = Array.isArray(prompts) ? prompts[0] : undefined
    let update: RunUpdate | undefined = this.isRunning ? { state: 'working' } : undefined
    if (isRecord(prompt))
      update = hermesEventUpdate(prompt.kind === 'clarify' ? 'clarify.request' : 'approval.request', prompt)
    // Without their numbers nobody knows whether they came before the snapshot or after it.
    if (!events.every((event) => this.numberOf(event) !== undefined)) return update
    for (const event of events.toSorted((a, b) => Number(a.seq) - Number(b.seq))) update = this.apply(event) ?? update
    const isIdle = !this.isRunning && running === false && Array.isArray(prompts) && prompts.length === 0
    return update ?? (isIdle ? 'idle' : undefined)
  }

  /** After such an event, what we know of the session no longer holds. */
  isBrokenBy({ type, replay_epoch }: HermesEvent): boolean {
    const epoch = this.snapshot.replay_epoch
    return (
      type === 'session.replay_gap' ||
      (typeof epoch === 'string' && typeof replay_epoch === 'string' && replay_epoch !== epoch)
    )
  }

  apply(event: HermesEvent): RunUpdate | undefined {
    const seq = this.numberOf(event)
    if (this.cursor && seq !== undefined) {
      if (seq <= this.cursor.seq) return undefined
      this.cursor.seq = seq
    }
    const { type, execution_generation } = event
    const payload = isRecord(event.payload) ? event.payload : {}
    if (typeof execution_generation === 'number') this.generation = execution_generation
    if (type === 'message.start' || type === 'message.complete') this.isRunning = type === 'message.start'
    if (type === 'session.info' && typeof payload.running === 'boolean') this.isRunning = payload.running
    return hermesEventUpdate(type, payload)
  }

  private numberOf({ replay_epoch, seq }: HermesEvent): number | undefined {
    return this.cursor && replay_epoch === this.cursor.epoch && isSequence(seq) ? seq : undefined
  }
}

export function hermesEventUpdate(type: string, payload: Fields): RunUpdate | undefined {
  switch (type) {
    case 'message.start':
    case 'tool.start':
    case 'approval.settled':
    case 'clarify.settled':
      return { state: 'working' }
    case 'clarify.request':
      return inTheTerminal(trimmed(payload.question) || 'Hermes Agent asks a question.')
    case 'approval.request':
      return inTheTerminal(approvalText(trimmed(payload.description), trimmed(payload.command)))
    case 'message.complete':
      return { state: payload.outcome === 'failed' || payload.outcome === 'unknown' ? payload.outcome : 'done' }
    default:
      return undefined
  }
}

function approvalText(description: string, command: string): string {
  if (!command) return description || 'Hermes Agent asks to go on.'
  return description ? `${description}: ${command}.` : `Allow ${command}?`
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

function isSequence(value: unknown): value is number {
  return Number.isSafeInteger(value)
}
