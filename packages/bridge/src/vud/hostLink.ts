/*
 * Turns the JSON lines from one tab's host into output, size and end events for the bridge.
 * `readHello` checks the first line, and `HostLink` then reads on, starting with any bytes that
 * came along with it. Output is held until somebody listens, and the end is kept for latecomers,
 * so a run may finish before its terminal exists. Messages to the host go out through `send`.
 */
import type { Socket } from 'node:net'
import { numberOf, textOf } from '@varlo/protocol/foreignValues'
import { wellFormed } from '@varlo/protocol/wellFormed'
import { readLines, type ToHost, writeLine } from './linkLines'

/**
 * Counted in string length. Beyond it the oldest held output is lost.
 */
export const PENDING_MAX = 1024 * 1024
const HUNG_UP = 129

export type Hello = { session: string; block: string; terminalId: string; command: string; cwd: string } & Size
export type HostEnd = { exitCode: number; closed: boolean }
type Size = { cols: number; rows: number }
type Subscription = { dispose(): void }

export function readHello(line: Record<string, unknown>): Hello | undefined {
  const [session, block, size] = [textOf(line.session), textOf(line.block), sizeOf(line)]
  // Without a session, a block and a full size the line is no hello. The other fields may be
  // missing, as `terminalId` is for a tab that the room didn't start.
  if (!session || !block || !size) return undefined
  const { terminalId, command, cwd } = line
  const rest = { terminalId: textOf(terminalId) ?? '', command: textOf(command) ?? '', cwd: textOf(cwd) ?? '' }
  return { session, block, ...rest, ...size }
}

/** The bridge's end of the link to one tab's host. */
export class HostLink {
  size: Size
  /**
   * Undefined while the host lives. Once set, it stays as it is.
   */
  ended: HostEnd | undefined
  /** Output that came before anyone listened. */
  private pending = ''
  private readonly outputListeners = new Set<(data: string) => void>()
  private readonly sizeListeners = new Set<(size: Size) => void>()
  private readonly endListeners = new Set<(end: HostEnd) => void>()

  constructor(
    readonly connection: Socket,
    readonly hello: Hello,
    rest?: Buffer,
  ) {
    // Set before reading begins, because `rest` may already hold a newer size.
    this.size = { cols: hello.cols, rows: hello.rows }
    // After a reported exit this changes nothing, as `end` keeps the first result.
    connection.on('close', () => this.end({ exitCode: HUNG_UP, closed: true }))
    readLines(connection, (message) => this.receive(message), rest)
  }

  get tabRef(): string {
    return this.hello.block
  }

  get sessionRef(): string {
    return this.hello.session
  }

  send(message: ToHost): void {
    writeLine(this.connection, message)
  }

  onOutput(listener: (data: string) => void): Subscription {
    // `receive` may have cut the held text in the middle of a surrogate pair.
    const held = wellFormed(this.pending)
    this.pending = ''
    // Handed over before the listener is subscribed, so the held output comes ahead of anything
    // new.
    if (held) listener(held)
    return subscribe(this.outputListeners, listener)
  }

  onSize(listener: (size: Size) => void): Subscription {
    return subscribe(this.sizeListeners, listener)
  }

  onEnded(listener: (end: HostEnd) => void): Subscription {
    // Whoever comes after the end hears of it right away, since it isn't announced again.
    if (this.ended) listener(this.ended)
    return subscribe(this.endListeners, listener)
  }

  close(): void {
    this.connection.destroy()
    // The socket's close event comes only later. Ending here means `ended` is set by the time this
    // returns.
    this.end({ exitCode: HUNG_UP, closed: true })
  }

  private receive(message: Record<string, unknown>): void {
    const { type, data, exitCode, closed } = message
    const size = sizeOf(message)
    if (type === 'output' && typeof data === 'string') {
      for (const listener of this.outputListeners) listener(data)
      if (this.outputListeners.size === 0) this.pending = (this.pending + data).slice(-PENDING_MAX)
    } else if (type === 'size' && size) {
      this.size = size
      for (const listener of this.sizeListeners) listener(this.size)
    } else if (type === 'exit') this.end({ exitCode: numberOf(exitCode) ?? 0, closed: closed === true })
  }

  private end(end: HostEnd): void {
    if (this.ended) return
    // Set before the listeners run, so that they find it, and so that a `close` from one of them
    // doesn't announce a second end.
    this.ended = end
    for (const listener of this.endListeners) listener(end)
  }
}

function sizeOf(line: Record<string, unknown>): Size | undefined {
  const [cols, rows] = [numberOf(line.cols), numberOf(line.rows)]
  return cols === undefined || rows === undefined ? undefined : { cols, rows }
}

function subscribe<Listener>(listeners: Set<Listener>, listener: Listener): Subscription {
  listeners.add(listener)
  // A set holds a listener once, so if it was added twice, the first `dispose` removes it.
  return { dispose: () => void listeners.delete(listener) }
}
