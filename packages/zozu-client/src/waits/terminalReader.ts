import { TerminalText } from '@varlo/protocol/terminalText'
import { type Infer, v } from 'convex/values'
import { teamArg, type ZozuClient } from '../client/zozuClient'
import type { Clock } from './clock'
import { askUntilReached } from './reaching'

export const MAX_COLLECTED_CHARS = 50_000
// A clock that stands still must not make a pass endless.
const PAGES_PER_PASS = 20
const PAGE_CHUNKS = 16
const WATCH_EVERY_MS = 15_000

const vChunk = v.object({ seq: v.number(), data: v.string() })
export const vStatus = v.object({
  status: v.string(),
  exitCode: v.optional(v.number()),
  runState: v.optional(v.string()),
  failReason: v.optional(v.string()),
})
const vOutputPage = vStatus.extend({ chunks: v.array(vChunk), more: v.boolean() })

/** Every chunk up to `cursor` has been read, and `cursorOffset` characters of the next. */
export interface TerminalPosition {
  cursor: number
  cursorOffset: number
}

export type TerminalStop = 'limit' | 'ended' | 'prompt' | 'quiet' | 'timeout' | 'cancelled'

export interface TerminalWaitResult extends TerminalPosition, Infer<typeof vStatus> {
  text: string
  stopped: TerminalStop
  finished: boolean
  truncated: boolean
  /** The room no longer had some of the output. */
  gap: boolean
  hint?: string
  waitedMs: number
}

/** A stretch of one chunk that went into the text, after `consumedBefore` other characters. */
interface Piece {
  seq: number
  start: number
  length: number
  chunkLength: number
  consumedBefore: number
}

export function isOver(status: string): boolean {
  return status === 'ended' || status === 'failed'
}

/** Reads a terminal's output as plain text, and knows where a later read must go on. */
export class TerminalReader {
  readonly text = new TerminalText()
  status: Infer<typeof vStatus> = { status: 'live' }
  more = false
  truncated = false
  #hasGap = false
  #watchAgainAt = Number.NEGATIVE_INFINITY
  #position: TerminalPosition
  readonly #pieces: Piece[] = []

  constructor(
    private readonly client: ZozuClient,
    private readonly terminalId: string,
    private readonly teamId: string | undefined,
    private readonly start: TerminalPosition,
  ) {
    this.#position = start
  }

  /** The terminal is over and all its output has been read. */
  get ended(): boolean {
    return !this.more && isOver(this.status.status)
  }

  /** Answers whether any output was taken. */
  async readNew(deadline: number, clock: Clock, signal?: AbortSignal): Promise<boolean> {
    const consumedBefore = this.text.consumed
    await this.#watch(clock, signal)
    for (let pages = 0; pages < PAGES_PER_PASS && !signal?.aborted; pages++) {
      const place = { ...this.#terminal, afterSeq: this.#position.cursor }
      const ask = () => this.client.ask('terminals.output', { ...place, limit: PAGE_CHUNKS }, vOutputPage, signal)
      const page = await askUntilReached(ask, { deadline, clock, signal })
      if (signal?.aborted) break
      const { chunks, more, ...status } = page
      this.status = status
      this.truncated = !chunks.every((chunk) => this.#take(chunk))
      this.more = more || this.truncated
      if (this.truncated || !more || clock.now() >= deadline) break
    }
    return this.text.consumed > consumedBefore
  }

  /** The first character not yet turned into text, so that a later read gets a cut escape sequence whole. */
  resume(): TerminalPosition {
    const done = this.text.consumed - this.text.pendingLength
    const piece =
      this.#pieces.find(({ consumedBefore, length }) => done < consumedBefore + length) ?? this.#pieces.at(-1)
    return piece ? positionIn(piece.seq, piece.start + done - piece.consumedBefore, piece.chunkLength) : this.start
  }

  resumeArgs(): string {
    const { cursor, cursorOffset } = this.resume()
    const team = this.teamId ? `teamId: ${this.teamId}, ` : ''
    return `${team}afterSeq: ${cursor}${cursorOffset ? `, afterOffset: ${cursorOffset}` : ''}`
  }

  result(stopped: TerminalStop, waitedMs: number, hint?: string): TerminalWaitResult {
    const { status, exitCode, runState, failReason } = this.status
    return {
      text: this.text.text({ partial: true }),
      ...this.resume(),
      stopped,
      finished: stopped === 'ended' || stopped === 'prompt',
      truncated: this.truncated || (this.more && (stopped === 'timeout' || stopped === 'cancelled')),
      gap: this.#hasGap,
      hint,
      status,
      exitCode,
      runState,
      failReason: failReason || undefined,
      waitedMs,
    }
  }

  get #terminal() {
    return { ...teamArg(this.teamId), terminalId: this.terminalId }
  }

  /** Its bridge sends at once only what somebody watches. */
  async #watch(clock: Clock, signal?: AbortSignal): Promise<void> {
    if (clock.now() < this.#watchAgainAt) return
    this.#watchAgainAt = clock.now() + WATCH_EVERY_MS
    await this.client.call('terminals.watch', { ...this.#terminal, quietly: true }, signal).catch(() => {})
  }

  /** Answers whether the chunk was taken to its end. */
  #take({ seq, data }: Infer<typeof vChunk>): boolean {
    const follows = seq === this.#position.cursor + 1
    const start = follows ? Math.min(this.#position.cursorOffset, data.length) : 0
    const taken = data.slice(start, start + MAX_COLLECTED_CHARS - this.text.consumed)
    this.#hasGap ||= !follows
    if (taken) {
      const consumedBefore = this.text.consumed
      this.#pieces.push({ seq, start, length: taken.length, chunkLength: data.length, consumedBefore })
      this.text.push(taken)
    }
    this.#position = positionIn(seq, start + taken.length, data.length)
    return this.#position.cursor === seq
  }
}

function positionIn(seq: number, offset: number, chunkLength: number): TerminalPosition {
  return offset < chunkLength ? { cursor: seq - 1, cursorOffset: offset } : { cursor: seq, cursorOffset: 0 }
}
