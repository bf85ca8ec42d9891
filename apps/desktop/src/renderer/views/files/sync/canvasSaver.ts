import {
  type CanvasShape,
  MAX_SHAPES_AT_ONCE,
  type ShapeVersion,
  utf8Length,
  wins,
} from '@varlo/backend/lib/canvasShapes'
import { retryDelay } from '@varlo/protocol/retryDelay'
import type { CanvasStash } from './canvasStash'

const TOO_LARGE =
  'A shape is too large to save, so it will be gone when the canvas reopens. Split it into smaller shapes.'
// Far below what one call may carry, so that it also gets through a slow line.
const MAX_BATCH_BYTES = 1_000_000
const FIRST_RETRY_MS = 1000
const LONGEST_RETRY_MS = 30_000
const RETRIES_AFTER_LEAVING = 6

/** `refused`: the room takes no shapes of this canvas from this person. `invalid`: some shape in the batch is bad. */
export type ShapeSaveAttempt = { ok: true } | { ok: false; kind: 'retry' | 'refused' | 'invalid'; message: string }

interface CanvasSaverOptions {
  save(batch: CanvasShape[]): Promise<ShapeSaveAttempt>
  onRejected(message: string): void
  maxBytes: number
  stash?: CanvasStash
  debounceMs?: number
  batchSize?: number
}

export function canvasSaver(options: CanvasSaverOptions): CanvasSaver {
  return new CanvasSaver({ debounceMs: 250, batchSize: MAX_SHAPES_AT_ONCE, ...options })
}

/** The room's shapes that an open canvas must take in. At a tied version another nonce is someone else's edit. */
export function freshRemote<Shape extends CanvasShape>(
  known: ReadonlyMap<string, ShapeVersion>,
  remote: readonly Shape[],
) {
  return remote.filter(({ id, version, versionNonce }) => {
    const had = known.get(id)
    return !had || version > had.version || (version === had.version && versionNonce !== had.versionNonce)
  })
}

/** Holds each shape until the room has it. One batch is out at a time, and a bad shape never holds the others back. */
export class CanvasSaver {
  /** What the room is known to hold. */
  readonly confirmed = new Map<string, ShapeVersion>()
  private readonly pending = new Map<string, CanvasShape>()
  private readonly refusedVersions = new Map<string, number>()
  private timer: ReturnType<typeof setTimeout> | undefined
  private isOut = false
  private isDisposed = false
  private failures = 0

  constructor(private readonly options: CanvasSaverOptions & { debounceMs: number; batchSize: number }) {}

  get pendingCount(): number {
    return this.pending.size
  }

  confirm(shapes: readonly CanvasShape[]): void {
    for (const { id, version, versionNonce } of shapes) {
      const known = { version, versionNonce }
      if (wins(known, this.confirmed.get(id))) this.confirmed.set(id, known)
    }
  }

  changed(shapes: readonly CanvasShape[]): void {
    const copies = shapes
      .filter((shape) => wins(shape, this.pending.get(shape.id) ?? this.confirmed.get(shape.id)))
      .filter((shape) => shape.version !== this.refusedVersions.get(shape.id))
      // The whiteboard edits a shape in place while it is drawn: its next version would look queued already.
      .map((shape): CanvasShape => JSON.parse(JSON.stringify(shape)))
    if (copies.length === 0) return
    for (const copy of copies) this.pending.set(copy.id, copy)
    this.options.stash?.keep(copies)
    this.flushSoon()
  }

  /** Once, after `confirm` with the room's scene. Gives the stashed shapes that are newer than the room's. */
  restore(): CanvasShape[] {
    const stashed = this.options.stash?.shapes() ?? []
    const isNewer = (shape: CanvasShape) => wins(shape, this.confirmed.get(shape.id))
    this.options.stash?.drop(stashed.filter((shape) => !isNewer(shape)))
    const newer = stashed.filter(isNewer)
    for (const shape of newer) if (wins(shape, this.pending.get(shape.id))) this.pending.set(shape.id, shape)
    this.flushSoon()
    return newer
  }

  async flush(): Promise<void> {
    clearTimeout(this.timer)
    const batch = this.isOut ? [] : this.nextBatch()
    if (batch.length === 0) return
    this.isOut = true
    const isDone = await this.send(batch).catch(() => false)
    this.isOut = false
    this.failures = isDone ? 0 : this.failures + 1
    if (isDone && this.pending.size > 0) this.flushAfter(this.isDisposed ? 0 : this.options.debounceMs)
    if (isDone || (this.isDisposed && this.failures > RETRIES_AFTER_LEAVING)) return
    this.flushAfter(retryDelay(this.failures - 1, FIRST_RETRY_MS, LONGEST_RETRY_MS))
  }

  dispose(): void {
    this.isDisposed = true
    void this.flush()
  }

  resume(): void {
    this.isDisposed = false
    this.flushSoon()
  }

  private flushSoon(): void {
    if (this.pending.size > 0 && !this.isOut && !this.isDisposed) this.flushAfter(this.options.debounceMs)
  }

  private flushAfter(ms: number): void {
    clearTimeout(this.timer)
    this.timer = setTimeout(() => void this.flush(), ms)
  }

  private nextBatch(): CanvasShape[] {
    const batch: CanvasShape[] = []
    let batchBytes = 0
    for (const shape of this.pending.values()) {
      const bytes = utf8Length(JSON.stringify(shape))
      if (bytes > this.options.maxBytes) {
        this.refuse(shape, TOO_LARGE)
        continue
      }
      batchBytes += bytes
      if (batch.length > 0 && batchBytes > MAX_BATCH_BYTES) break
      if (batch.push(shape) === this.options.batchSize) break
    }
    return batch
  }

  /** False when some of it must be tried again. */
  private async send(batch: CanvasShape[]): Promise<boolean> {
    const attempt = await this.options.save(batch)
    if (attempt.ok) {
      this.confirm(batch)
      this.forget(batch)
    } else if (attempt.kind === 'retry') {
      return false
    } else if (attempt.kind === 'refused') {
      this.forget(batch)
      this.options.onRejected(attempt.message)
    } else if (batch.length === 1) {
      for (const shape of batch) this.refuse(shape, `A shape can't be saved: ${attempt.message}`)
    } else {
      const half = Math.ceil(batch.length / 2)
      const isFirstDone = await this.send(batch.slice(0, half))
      return (await this.send(batch.slice(half))) && isFirstDone
    }
    return true
  }

  private refuse(shape: CanvasShape, message: string): void {
    this.forget([shape])
    this.refusedVersions.set(shape.id, shape.version)
    this.options.onRejected(message)
  }

  /** An edit that was made meanwhile stays. */
  private forget(shapes: CanvasShape[]): void {
    for (const shape of shapes) if (this.pending.get(shape.id) === shape) this.pending.delete(shape.id)
    this.options.stash?.drop(shapes)
  }
}
