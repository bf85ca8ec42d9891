import { realpath } from 'node:fs/promises'
import { connect } from 'node:net'
import { WebSocket } from 'ws'
import { isRecord } from '../isRecord'
import { parseJson } from '../json'

export const CALL_TIMEOUT_MS = 30_000
const OPEN_TIMEOUT_MS = 5000
const CLOSED_EARLY = "Codex's app server closed the connection before it answered."

export type CodexEvents = { onNotification?(method: string, params: unknown): void; onClose?(): void }
type Notice = { method: string; params: Record<string, unknown> }
type PendingCall = { resolve(result: unknown): void; reject(error: Error): void; timer: NodeJS.Timeout }

export class CodexCallError extends Error {
  override name = 'CodexCallError'

  /** After `refused` and `unsent` Codex did nothing. After `unknown` it may have acted. */
  constructor(
    message: string,
    readonly outcome: 'refused' | 'unsent' | 'unknown',
  ) {
    super(message)
  }
}

export function didNothing(error: unknown): boolean {
  return error instanceof CodexCallError && error.outcome !== 'unknown'
}

/** JSON-RPC without its `jsonrpc` member, over a WebSocket on a Unix socket. Nothing here tries again. */
export class CodexAppServer {
  private readonly pending = new Map<number, PendingCall>()
  private readonly watchers = new Set<(notice: Notice | undefined) => void>()
  private lastId = 0
  private serverName: string | undefined

  static async open(socketPath: string, timeoutMs = OPEN_TIMEOUT_MS, events: CodexEvents = {}) {
    const path = await realpath(socketPath)
    const socket = new WebSocket('ws://localhost/', { createConnection: () => connect(path), perMessageDeflate: false })
    const server = new CodexAppServer(socket, events)
    try {
      await handshake(socket, timeoutMs)
      const clientInfo = { name: 'varlo_zozu', title: 'Varlo Roda', version: '1' }
      const result = await server.call('initialize', { clientInfo }, timeoutMs)
      if (isRecord(result) && typeof result.userAgent === 'string') server.serverName = result.userAgent
      socket.send(JSON.stringify({ method: 'initialized', params: {} }))
      return server
    } catch (error) {
      server.close()
      throw error
    }
  }

  private constructor(
    private readonly socket: WebSocket,
    private readonly events: CodexEvents,
  ) {
    socket.on('message', (data, isBinary) => isBinary || this.receive(parseJson(data.toString())))
    socket.on('error', (error) => this.failPending(error.message))
    socket.once('open', () =>
      socket.on('close', () => {
        this.failPending(CLOSED_EARLY)
        for (const watcher of this.watchers) watcher(undefined)
        events.onClose?.()
      }),
    )
  }

  get closed(): boolean {
    return this.socket.readyState !== WebSocket.OPEN
  }

  get userAgent(): string | undefined {
    return this.serverName
  }

  call(method: string, params: unknown, timeoutMs = CALL_TIMEOUT_MS): Promise<unknown> {
    if (this.closed) return Promise.reject(new CodexCallError("Codex's app server closed the connection.", 'unsent'))
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      const giveUp = () =>
        this.take(id)?.reject(new CodexCallError(`Codex's app server didn't answer ${method}.`, 'unknown'))
      this.pending.set(id, { resolve, reject, timer: setTimeout(giveUp, timeoutMs).unref() })
      this.socket.send(JSON.stringify({ method, id, params }))
    })
  }

  /** What `pick` makes of the first notice that it doesn't pass over. Nothing once the connection has closed. */
  awaitNotice<Found>(pick: (notice: Notice) => Found | undefined): Promise<Found | undefined> {
    return new Promise((resolve) => {
      const watcher = (notice: Notice | undefined) => {
        const found = notice && pick(notice)
        if (notice && found === undefined) return
        this.watchers.delete(watcher)
        resolve(found)
      }
      this.watchers.add(watcher)
    })
  }

  close(): void {
    this.socket.terminate()
  }

  private receive(message: unknown): void {
    if (!isRecord(message)) return
    const { method, id, params, error, result } = message
    if (typeof method === 'string') {
      // The server's own requests, approvals among them, are for the session's terminal to answer.
      if (id !== undefined) return
      this.events.onNotification?.(method, params)
      for (const watcher of this.watchers) watcher({ method, params: isRecord(params) ? params : {} })
      return
    }
    const call = typeof id === 'number' ? this.take(id) : undefined
    if (error === undefined || error === null || error === false) call?.resolve(result)
    else call?.reject(new CodexCallError(refusalText(error), 'refused'))
  }

  private take(id: number): PendingCall | undefined {
    const call = this.pending.get(id)
    this.pending.delete(id)
    clearTimeout(call?.timer)
    return call
  }

  private failPending(message: string): void {
    for (const id of this.pending.keys()) this.take(id)?.reject(new CodexCallError(message, 'unknown'))
  }
}

function handshake(socket: WebSocket, timeoutMs: number): Promise<void> {
  let timer: NodeJS.Timeout
  return new Promise<void>((resolve, reject) => {
    timer = setTimeout(() => reject(new Error("Codex's app server didn't answer.")), timeoutMs)
    socket.once('open', resolve)
    socket.once('error', (error) => reject(error.message === 'socket hang up' ? new Error(CLOSED_EARLY) : error))
    socket.once('unexpected-response', (_request, { httpVersion, statusCode, statusMessage }) =>
      reject(
        new Error(`Codex's app server refused the connection: HTTP/${httpVersion} ${statusCode} ${statusMessage}`),
      ),
    )
  }).finally(() => clearTimeout(timer))
}

function refusalText(error: unknown): string {
  return isRecord(error) && typeof error.message === 'string' ? error.message : JSON.stringify(error)
}
