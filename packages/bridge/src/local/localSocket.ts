import { once } from 'node:events'
import { lstatSync } from 'node:fs'
import { chmod, rm } from 'node:fs/promises'
import { createServer, type Socket } from 'node:net'
import { isRecord } from '@varlo/protocol/isRecord'
import { withFileLock } from '@varlo/protocol/node/fileLocks'
import { replaceFile } from '@varlo/protocol/node/replaceFile'
import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'
import { isNamedPipe, socketPathFor } from '../platform'
import { pipeNote, pipeNoteFile } from '../platform/pipes'
import { bridgeRunning, isForeignSocket, LOCAL_TIMEOUT_MS } from './localClient'
import { LocalRequestError } from './localErrors'

export const REQUEST_BYTES_MAX = 1024 * 1024
const ALREADY_RUNNING = 'A bridge is already running'
const COMMAND_FAILED = 'Local bridge command failed'

export type Caller = {
  /** Aborts when the connection closes, so that nothing waits on for a command that has gone. */
  signal: AbortSignal
  /** For a request that may rightly take longer than a silent connection is kept. */
  waitWithoutLimit(): void
}
export type LocalHandler = (request: Record<string, unknown>, caller: Caller) => unknown
/** Takes over a connection that stays open. `rest` is what was read behind its first line. */
export type LocalHandOver = (socket: Socket, firstLine: Record<string, unknown>, rest: Buffer) => void

/** Where programs on this computer reach the running bridge: one JSON line in, one out, for each connection. */
export class LocalSocket {
  private readonly server = createServer((socket) => this.serve(socket))
  private readonly connections = new Set<Socket>()

  constructor(
    private readonly path: string,
    private readonly handlers: Record<string, LocalHandler>,
    private readonly onVudHost?: LocalHandOver,
    /** Where a pipe's name is noted, since nothing else tells of it. */
    private readonly home?: string,
  ) {}

  /** Holding the socket is also what keeps a second bridge out of the same home. */
  async start(): Promise<void> {
    if (isNamedPipe(this.path)) return this.startOnPipe()
    // Else two that find the same dead socket would both start: the slower one removes what the other listens on.
    await withFileLock(this.path, async () => {
      await removeStaleSocket(this.path)
      await this.listen()
      await chmod(this.path, 0o600)
    })
  }

  async close(): Promise<void> {
    if (this.server.listening && this.home && isNamedPipe(this.path)) await rm(pipeNoteFile(this.home), { force: true })
    for (const socket of this.connections) socket.destroy()
    if (this.server.listening) await once(this.server.close(), 'close')
  }

  private async startOnPipe(): Promise<void> {
    const { home } = this
    if (!home) return this.listen()
    const note = pipeNoteFile(home)
    await withFileLock(note, async () => {
      if (await bridgeRunning(socketPathFor(home))) throw new Error(ALREADY_RUNNING)
      await this.listen()
      await replaceFile(note, pipeNote(this.path), 0o600)
    })
  }

  private async listen(): Promise<void> {
    try {
      await once(this.server.listen(this.path), 'listening')
    } catch (error) {
      throw systemErrorCode(error) === 'EADDRINUSE' ? new Error(ALREADY_RUNNING, { cause: error }) : error
    }
  }

  private serve(socket: Socket): void {
    const life = new AbortController()
    this.connections.add(socket)
    socket.on('error', () => {})
    socket.on('close', () => {
      this.connections.delete(socket)
      life.abort()
    })
    socket.setTimeout(LOCAL_TIMEOUT_MS, () => socket.destroy())
    onFirstLine(socket, async (request, rest) => {
      if (this.onVudHost && isRecord(request) && request.type === 'vud_host') {
        return this.onVudHost(socket.setTimeout(0), request, rest)
      }
      const answer = await this.answer(request, { signal: life.signal, waitWithoutLimit: () => socket.setTimeout(0) })
      socket.end(`${JSON.stringify(answer)}\n`)
    })
  }

  private async answer(request: unknown, caller: Caller): Promise<{ result: unknown } | { error: string }> {
    if (!isRecord(request) || typeof request.type !== 'string') return { error: COMMAND_FAILED }
    if (request.type === 'probe') return { result: {} }
    if (!Object.hasOwn(this.handlers, request.type)) return { error: COMMAND_FAILED }
    try {
      return { result: (await this.handlers[request.type]?.(request, caller)) ?? {} }
    } catch (error) {
      return { error: error instanceof LocalRequestError ? error.message : COMMAND_FAILED }
    }
  }
}

async function removeStaleSocket(path: string): Promise<void> {
  const facts = lstatSync(path, { throwIfNoEntry: false })
  if (!facts) return
  if (!facts.isSocket() || isForeignSocket(path)) throw new Error('Bridge socket path is occupied')
  if (await bridgeRunning(path)) throw new Error(ALREADY_RUNNING)
  await rm(path, { force: true })
}

/** A line that is too long, or no JSON, gets no answer. What follows the line is read and dropped, unless the connection is handed over. */
function onFirstLine(socket: Socket, onRequest: (request: unknown, rest: Buffer) => void): void {
  const chunks: Buffer[] = []
  let bytes = 0
  socket.on('data', function collect(chunk: Buffer) {
    bytes += chunk.length
    if (bytes > REQUEST_BYTES_MAX) return void socket.destroy()
    const lineEnd = chunk.indexOf('\n')
    chunks.push(lineEnd < 0 ? chunk : chunk.subarray(0, lineEnd))
    if (lineEnd < 0) return
    socket.off('data', collect).resume()
    try {
      onRequest(JSON.parse(Buffer.concat(chunks).toString()), chunk.subarray(lineEnd + 1))
    } catch {
      socket.destroy()
    }
  })
}
