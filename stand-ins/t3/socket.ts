import { setTimeout as sleep } from 'node:timers/promises'
import type { WebSocket } from 'ws'
import type { Orchestration } from './orchestration'
import type { Json } from './thread'

/** `lose` carries the request out and never answers. `refuse`, a delay in milliseconds or until a promise do what they say. */
export type Fault = 'lose' | 'refuse' | number | Promise<void>

type Stream = { waiting: string[]; awaitsAck: boolean; end?(): void }

/** `faults` holds what goes wrong with the next call of each name, or the next command of each type. */
export function serveSocket(socket: WebSocket, orchestration: Orchestration, faults: Map<string, Fault>): void {
  const streams = new Map<string, Stream>()
  const write = (frame: Json) => socket.send(JSON.stringify(frame))

  /** A stream stalls until its last chunk is acknowledged. */
  function flush(requestId: string, stream: Stream): void {
    if (stream.awaitsAck || stream.waiting.length === 0) return
    stream.awaitsAck = true
    write({ _tag: 'Chunk', requestId, values: stream.waiting.splice(0).map((value) => JSON.parse(value)) })
  }

  async function answer({ id: requestId, tag, payload }: Json): Promise<void> {
    const name = payload.type && faults.has(payload.type) ? payload.type : tag
    const fault = faults.get(name)
    faults.delete(name)
    if (typeof fault === 'number') await sleep(fault)
    if (fault instanceof Promise) await fault
    try {
      if (fault === 'refuse') throw new Error('Refused for the test.')
      const stream: Stream = { waiting: [], awaitsAck: false }
      stream.end = orchestration.subscribe(tag, payload, (value) => {
        stream.waiting.push(JSON.stringify(value))
        flush(requestId, stream)
      })
      if (stream.end) return void streams.set(requestId, stream)
      const value = orchestration.answer(tag, payload)
      if (fault !== 'lose') write({ _tag: 'Exit', requestId, exit: { _tag: 'Success', value } })
    } catch (error) {
      const cause = [{ _tag: 'Fail', error: { _tag: 'OrchestrationError', message: (error as Error).message } }]
      write({ _tag: 'Exit', requestId, exit: { _tag: 'Failure', cause } })
    }
  }

  socket.on('message', (data) => {
    const frame: Json = JSON.parse(String(data))
    const stream = streams.get(frame.requestId)
    if (frame._tag === 'Request') void answer(frame)
    if (frame._tag === 'Ping') write({ _tag: 'Pong' })
    if (frame._tag === 'Interrupt') stream?.end?.()
    if (frame._tag === 'Ack' && stream) flush(frame.requestId, Object.assign(stream, { awaitsAck: false }))
  })
  socket.on('error', () => {})
  socket.on('close', () => {
    for (const stream of streams.values()) stream.end?.()
  })
}
