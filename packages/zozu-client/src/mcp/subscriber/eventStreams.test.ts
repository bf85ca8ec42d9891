import { MCP_EVENTS_EXTENSION, SUBSCRIPTION_ID_META_KEY } from '@varlo/protocol/mcp/events'
import { expect, it } from 'vitest'
import { openMcpEventStream, openMcpEventStreams } from './eventStreams'
import type { Transport } from './stdioTransport'

type Sent = { id?: number; method: string; params: Record<string, unknown> }
type Stream = { notify(kind: string, params?: object): void; fail(code: number): void; close(): void }

const signal = new AbortController().signal

/** A server that does what `script` says for each stream that it is asked for. */
function scripted(
  script: (stream: Stream, request: Sent) => void,
  sent: Sent[] = [],
  extensions: object = { [MCP_EVENTS_EXTENSION]: {} },
) {
  const transport: Transport = {
    start() {},
    close() {},
    async send(message) {
      const request = message as Sent
      const { id, method } = request
      const _meta = { [SUBSCRIPTION_ID_META_KEY]: id }
      sent.push(request)
      await Promise.resolve()
      if (method === 'server/discover') transport.onmessage?.({ id, result: { capabilities: { extensions } } })
      if (method !== 'events/stream') return
      script(
        {
          notify: (kind, params) =>
            transport.onmessage?.({ method: `notifications/events/${kind}`, params: { ...params, _meta } }),
          fail: (code) => transport.onmessage?.({ id, error: { code, message: 'No' } }),
          close: () => transport.onclose?.(),
        },
        request,
      )
    },
  }
  return transport
}

it('reconnects ever later, from the last handled event and without repeating it, until a failure is final', async () => {
  const sent: Sent[] = []
  const event = (number: number) => ({ eventId: `e${number}`, cursor: `addr:${number}` })
  const attempts: ((stream: Stream) => void)[] = [
    (stream) => stream.fail(-32603),
    (stream) => stream.close(),
    ({ notify }) => {
      notify('active', { cursor: 'addr:0', heartbeatMs: 10 })
      notify('event', event(1))
      // An event is still in hand, so this cursor must not be taken.
      notify('heartbeat', { cursor: 'addr:9' })
    },
    ({ notify }) => {
      for (const number of [1, 2]) notify('event', event(number))
      notify('terminated')
    },
  ]
  const [handled, retries]: [string[], unknown[]] = [[], []]
  const subscription = openMcpEventStream({
    ...{ name: 'n', signal, reconnect: true, retryBaseMs: 2 },
    connect: (attempt) => scripted(attempts[attempt - 1] ?? expect.fail(), sent),
    onEvent: ({ eventId }) => handled.push(eventId),
    onReconnect: ({ delayMs, cursor, error }) => retries.push([delayMs, cursor, Object(error).message]),
  })
  await expect(subscription).rejects.toThrow('Subscription terminated (-32024): Forbidden')
  expect(handled).toEqual(['e1', 'e2'])
  expect(retries).toEqual([
    [2, null, 'events/stream error (-32603): No'],
    [4, null, 'MCP transport closed unexpectedly'],
    [2, 'addr:1', 'MCP event stream stalled: missed 3 heartbeats (30ms)'],
  ])
  expect(sent.findLast(({ method }) => method === 'events/stream')?.params.cursor).toBe('addr:1')
})

it('hands nothing more over once a handler has failed', async () => {
  let calls = 0
  const transport = scripted(({ notify }) => ['e1', 'e2'].map((eventId) => notify('event', { eventId })))
  const onEvent = () => Promise.reject(new Error(`Call ${++calls}`))
  await expect(openMcpEventStream({ name: 'n', signal, transport, onEvent })).rejects.toThrow('Call 1')
  expect(calls).toBe(1)
})

it("doesn't try again with a server that offers no events", async () => {
  const options = { name: 'n', signal, reconnect: true, connect: () => scripted(() => {}, [], {}), onEvent() {} }
  await expect(openMcpEventStream(options)).rejects.toThrow('did not advertise')
})

it('one of several streams that is refused cancels the others, after what had arrived is handled', async () => {
  const [sent, handled]: [Sent[], string[]] = [[], []]
  const transport = scripted((stream, { id }) => (id === 3 ? stream.fail(-32023) : stream.notify('event')), sent)
  const streams = [{ name: 'a' }, { name: 'b' }, { name: 'c' }]
  const subscription = openMcpEventStreams({ streams, signal, transport, onEvent: ({ name }) => handled.push(name) })
  await expect(subscription).rejects.toThrow('events/stream (b) error (-32023): No')
  expect([handled, sent.flatMap(({ params }) => params.requestId ?? [])]).toEqual([['a'], [2, 4]])
})
