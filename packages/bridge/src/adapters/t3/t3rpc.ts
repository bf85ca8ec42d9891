/*
 * Carries requests and streams to T3 Code over one WebSocket, many at a time, told apart by a
 * running id. A call is filed as pending under its id before its frame goes out, and incoming
 * frames are matched to it by that id: chunks feed its value handler, an exit settles it. Whatever
 * ends the socket goes through one path, which rejects all that is still pending and then tells
 * the close handlers. Nothing here reconnects, so a caller must connect anew after that.
 */
import { once } from 'node:events'
import { parseJson } from '@varlo/protocol/json'
import WebSocket from 'ws'
import { anything, list, record, text } from './readers'
import { socketTicket, T3_PROTOCOL, T3Error, type T3Session, t3Address } from './t3client'

const OPEN_TIMEOUT_MS = 30_000
const REQUEST_TIMEOUT_MS = 30_000
const PING_MS = 10_000
const MISSED_PINGS_MAX = 3

const readCause = record({ _tag: text, error: record({ _tag: text, message: text }), defect: anything })
const readExit = record({ _tag: text, value: anything, cause: list(readCause) })
const readFrame = record({ _tag: text, requestId: anything, values: list(anything), exit: readExit, defect: anything })

type Pending = { resolve(value: unknown): void; reject(error: T3Error): void; onValue?(value: unknown): void }
/**
 * `filter` gets the raw text of a message before it is parsed and returns the text to use instead.
 */
type RpcOptions = { filter?(text: string): string; pingMs?: number; openMs?: number }

export type T3Subscription = { done: Promise<void>; cancel(): void }

/** One open socket to T3 Code. Once it has ended it is never used again. */
export class T3Rpc {
  private readonly pending = new Map<string, Pending>()
  private readonly closedHandlers: ((error: T3Error) => void)[] = []
  private readonly pinger: NodeJS.Timeout
  private nextId = 0
  private closed = false
  private lastFrame = Date.now()

  /**
   * Each call asks for a ticket of its own. `once` rejects when the socket emits an error first,
   * so a failed or timed-out handshake becomes a T3Error.
   */
  static async connect(session: T3Session, options: RpcOptions = {}): Promise<T3Rpc> {
    const address = t3Address(session.url, 'ws')
    address.protocol = address.protocol === 'https:' ? 'wss:' : 'ws:'
    address.searchParams.set('wsTicket', await socketTicket(session))
    address.searchParams.set('orchestrationProtocol', T3_PROTOCOL)
    const socket = new WebSocket(address, { handshakeTimeout: options.openMs ?? OPEN_TIMEOUT_MS })
    try {
      await once(socket, 'open')
    } catch {
      throw new T3Error('t3_unavailable', `Couldn't open T3 Code's socket at ${session.url}`)
    }
    return new T3Rpc(socket, options)
  }

  private constructor(
    private readonly socket: WebSocket,
    { filter = (frame) => frame, pingMs = PING_MS }: RpcOptions,
  ) {
    socket.on('message', (data) => this.receive(filter(String(data))))
    socket.on('close', () => this.end(new T3Error('t3_unavailable', "T3 Code's socket closed")))
    socket.on('error', () => this.end(new T3Error('t3_unavailable', "T3 Code's socket failed")))
    this.pinger = setInterval(() => {
      // Any frame counts as a sign of life, not just an answer to the ping. With 10 s between
      // pings, a silent server is given up at the first tick more than 30 s after its last frame.
      if (Date.now() - this.lastFrame > MISSED_PINGS_MAX * pingMs) this.close()
      else this.write({ _tag: 'Ping' })
    }, pingMs).unref()
  }

  request(tag: string, payload: object, timeoutMs = REQUEST_TIMEOUT_MS): Promise<unknown> {
    const { id, result } = this.send(tag, payload)
    // Taking the request out first means that an answer arriving later finds no entry and is
    // ignored.
    const late = () => this.take(id)?.reject(new T3Error('t3_unavailable', `T3 Code didn't answer ${tag} in time`))
    const timer = setTimeout(late, timeoutMs).unref()
    return result.finally(() => clearTimeout(timer))
  }

  stream(tag: string, payload: object, onValue: (value: unknown) => void): Promise<void> {
    return this.subscribe(tag, payload, onValue).done
  }

  /**
   * Unlike `request` it has no timeout: `done` settles on an exit, on `cancel` or when the socket
   * ends.
   */
  subscribe(tag: string, payload: object, onValue: (value: unknown) => void): T3Subscription {
    const { id, result } = this.send(tag, payload, onValue)
    const cancel = () => {
      // The server is told only if the stream is still pending, so cancelling twice or after its
      // end does nothing. A cancelled stream resolves rather than rejects.
      const request = this.take(id)
      if (request) this.write({ _tag: 'Interrupt', requestId: id })
      request?.resolve(undefined)
    }
    return { done: result.then(() => {}), cancel }
  }

  /**
   * On a socket that has already ended the handler runs at once, before this returns.
   */
  onClose(handler: (error: T3Error) => void): void {
    if (this.closed) handler(socketIsClosed())
    else this.closedHandlers.push(handler)
  }

  close(): void {
    this.end(new T3Error('t3_unavailable', 'Closed by the bridge'))
  }

  private send(tag: string, payload: object, onValue?: Pending['onValue']) {
    const id = String(this.nextId++)
    const result = new Promise<unknown>((resolve, reject) => {
      if (this.closed) return reject(socketIsClosed())
      this.pending.set(id, { resolve, reject, onValue })
      this.write({ _tag: 'Request', id, tag, payload, headers: [] })
    })
    return { id, result }
  }

  /**
   * Finding and removing are one step, so whoever takes a request is the only one to settle it.
   */
  private take(id: string): Pending | undefined {
    const request = this.pending.get(id)
    this.pending.delete(id)
    return request
  }

  /**
   * Drops the frame silently if the socket isn't open. A request lost that way is rejected by its
   * timeout or by the socket's end.
   */
  private write(frame: object): void {
    if (!this.closed && this.socket.readyState === WebSocket.OPEN) this.socket.send(JSON.stringify(frame))
  }

  private receive(message: string): void {
    this.lastFrame = Date.now()
    // A message may hold one frame or an array of them; `flat` makes both a list.
    for (const { _tag, requestId, values, exit, defect } of [parseJson(message)].flat().map(readFrame)) {
      // Ids are map keys as strings, so 7 and "7" find the same request.
      const id = String(requestId)
      if (_tag === 'Chunk' && this.pending.has(id)) {
        // A value may make its receiver cancel the stream.
        for (const value of values) this.pending.get(id)?.onValue?.(value)
        // T3 Code sends no more of a stream until this.
        this.write({ _tag: 'Ack', requestId: id })
      } else if (_tag === 'Exit') {
        if (exit._tag === 'Success') this.take(id)?.resolve(exit.value)
        else this.take(id)?.reject(exitError(exit))
      } else if (_tag === 'Defect') {
        // `?? null` matters: JSON.stringify(undefined) returns undefined, and slicing that would
        // throw. A defect ends the whole socket, not just one request.
        const told = JSON.stringify(defect ?? null).slice(0, 300)
        this.end(new T3Error('rpc', `T3 Code reported a protocol defect: ${told}`))
      }
    }
  }

  private end(error: T3Error): void {
    if (this.closed) return
    // Set before anything else, because handlers may call `close` and `terminate` brings a close
    // event. Both then return at the check above.
    this.closed = true
    clearInterval(this.pinger)
    for (const id of [...this.pending.keys()]) this.take(id)?.reject(error)
    for (const handler of this.closedHandlers.splice(0)) handler(error)
    // A server that has gone silent would never answer a polite close.
    this.socket.terminate()
  }
}

/**
 * The first `Fail` in the cause wins over a `Die`. A failure without a message is told by its tag,
 * which is also passed on by itself as the third argument.
 */
function exitError({ cause }: ReturnType<typeof readExit>): T3Error {
  const failure = cause.find(({ _tag }) => _tag === 'Fail')?.error
  if (failure) {
    const reason = failure._tag === 'EnvironmentAuthorizationError' ? 't3_auth' : 'rpc'
    return new T3Error(reason, failure.message ?? failure._tag ?? 'T3 Code refused the request', failure._tag)
  }
  const defect = text(cause.find(({ _tag }) => _tag === 'Die')?.defect)
  return new T3Error('rpc', defect ?? "T3 Code's request ended without a result")
}

function socketIsClosed(): T3Error {
  return new T3Error('t3_unavailable', "T3 Code's socket is closed")
}
