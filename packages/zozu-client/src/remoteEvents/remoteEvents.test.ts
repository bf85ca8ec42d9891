import { once } from 'node:events'
import { createServer } from 'node:http'
import { api } from '@varlo/backend/api'
import { MESSAGE_EVENT, RUN_EVENT } from '@varlo/protocol/mcp/events'
import { signedHeaders } from '@varlo/protocol/node/webhookSignatures'
import { VERSION } from '@varlo/protocol/version'
import { expect, it, onTestFinished, vi } from 'vitest'
import { agentInRoom } from '../testing/agentInRoom'
import { newComputer, startVarlo, varlo, varloJson } from '../testing/commandLine'
import { startMcpWebhookReceiver } from '../webhooks/receiver'
import { McpRemoteEventsClient } from './remoteClient'
import { openRemoteState } from './remoteState'
import { renewalDelayMs, subscribeRemoteMcpWebhook } from './subscription'

vi.setConfig({ testTimeout: 60_000 })

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
const URL = 'https://events.example.com/mcp'

it('discovers and lists the events of the room, and never sends it the saved key by itself', async () => {
  const { env } = await agentInRoom()
  expect((await varlo(env, 'events', 'discover')).stdout).toBe(
    `varlo-room ${VERSION} (protocol 2026-07-28)\nMCP Events (supported): delivery=poll, webhook\n`,
  )
  expect((await varlo(env, 'events', 'list')).stdout).toMatch(/\nzozu\.run\.changed {8}poll,webhook {2}A run/)
  expect(await varlo({ ...env, VARLO_MCP_TOKEN: '' }, 'events', 'list')).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('Pass --token'),
  })
  expect((await varlo(env, 'events', 'list', '--url', 'http://example.com/mcp')).stderr).toMatch(/^insecure_url: /)
})

it('polls and a subscription take turns with one state file, and miss nothing in between', async () => {
  const { env, ana, agentId, file, mention } = await agentInRoom()
  const stream = [MESSAGE_EVENT, '--state-file', file('state.json')]
  expect((await varlo(env, 'events', 'poll', ...stream)).stdout).toBe(
    '(0 events; cursor ev1:0; hasMore=false; truncated=false)\n',
  )
  await mention('one')
  const { code, stdout } = await varlo(
    env,
    'events',
    'subscribe',
    ...stream,
    '--once',
    '--exec',
    'echo by $VARLO_EVENT_SOURCE',
  )
  expect([code, stdout]).toEqual([
    0,
    expect.stringMatching(/\[ev1:\d+\] zozu\.message\.addressed \(evt_.{22}\): @Scout one\n(.*\n)?by webhook\n/),
  ])
  expect(await ana.query(api.connectors.subscriptions, { agentId })).toEqual([])

  for (const words of ['two', 'three']) await mention(words)
  const rest = await varloJson(env, 'events', 'poll', ...stream, '--all', '--max-events', '1')
  expect(rest).toMatchObject({ events: [{ data: { preview: '@Scout two' } }, {}], pages: 3 })
  expect((await varlo(env, 'events', 'poll', RUN_EVENT, ...stream.slice(1))).stderr).toContain(
    'Use a separate --state-file.',
  )
})

it('a subscription outlives its first lifetime, with a new secret at each renewal', async () => {
  const { env, ana, agentId, mention } = await agentInRoom()
  const subscriber = startVarlo(env, [
    '--json',
    'events',
    'subscribe',
    MESSAGE_EVENT,
    RUN_EVENT,
    '--ttl',
    '3s',
    '--path',
    '/in/',
  ])
  expect(await subscriber.line('subscribed', 1)).toMatchObject({ name: RUN_EVENT, path: '/in/2' })
  expect(await subscriber.line('renewed', 5)).toMatchObject({ rotatedSecret: true })
  await mention('late')
  expect(await subscriber.line('event')).toMatchObject({
    source: 'webhook',
    event: { data: { preview: '@Scout late' } },
  })
  subscriber.child.kill('SIGINT')
  expect([(await subscriber.finished).code, await ana.query(api.connectors.subscriptions, { agentId })]).toEqual([
    null,
    [],
  ])
})

it('a subscription ends within 5 seconds, also when its server has fallen silent', async () => {
  let isSilent = false
  const server = createServer((request, response) => {
    request.resume()
    const result = { id: 's1', cursor: null }
    if (!isSilent)
      response.setHeader('content-type', 'application/json').end(JSON.stringify({ jsonrpc: '2.0', id: 1, result }))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  const address = `http://127.0.0.1:${Object(server.address()).port}/mcp`
  const subscriber = startVarlo(newComputer(), ['--json', 'events', 'subscribe', MESSAGE_EVENT, '--url', address])
  await subscriber.line('subscribed')
  isSilent = true
  const stoppedAt = Date.now()
  subscriber.child.kill('SIGTERM')
  expect((await subscriber.finished).code).toBe(0)
  expect(Date.now() - stoppedAt).toBeLessThan(5000)
})

/** With a server of this test's own. `heard` is all that the subscription tells of. */
async function subscribed(answers: { subscribe: () => object; poll?: (cursor: string) => object | undefined }) {
  let secret = ''
  const client = new McpRemoteEventsClient({
    url: URL,
    async fetch(_url, request) {
      const { params } = JSON.parse(String(request?.body))
      secret = params.delivery?.secret ?? secret
      return Response.json({ result: params.delivery ? answers.subscribe() : answers.poll?.(params.cursor) })
    },
  })
  const receiver = await startMcpWebhookReceiver()
  onTestFinished(async () => void (await receiver.close()))
  const { start, save } = await openRemoteState(undefined, URL, { name: 'n' })
  const heard: unknown[] = []
  const note = (what: unknown) => heard.push(what)
  const subscription = await subscribeRemoteMcpWebhook(client, {
    ...{ name: 'n', start, receiver, pollOnGap: true, rotateSecretOnRenew: true, onStatePersist: save },
    ...{ onGap: note, onRenewed: note, onTerminated: note, onError: note },
    onEvent: ({ eventId }, { source }) => note(`${eventId} ${source}`),
  })
  return { subscription, heard, secret: () => secret }
}

it('a gap is filled by polling, without handling anything twice or moving the cursor back', async () => {
  const event = (number: number) => ({ eventId: `e${number}`, name: 'n', cursor: `ev1:${number}` })
  const pages: Record<string, object> = {
    'ev1:0': { events: [event(1)], cursor: 'ev1:1', hasMore: true, truncated: true },
    'ev1:1': { events: [event(2), event(3)], cursor: 'ev1:3' },
    stuck: { events: [], cursor: 'stuck', hasMore: true },
  }
  const { subscription, heard, secret } = await subscribed({
    subscribe: () => ({ id: 's' }),
    poll: (cursor) => pages[cursor],
  })
  async function push(id: string, content: object) {
    const body = JSON.stringify(content)
    return (await fetch(subscription.callbackUrl, { method: 'POST', headers: signedHeaders(secret(), id, body), body }))
      .status
  }
  await push('a', event(3))
  expect([await push('b', { type: 'gap', cursor: 'ev1:0' }), subscription.cursor]).toEqual([200, 'ev1:3'])
  expect(heard).toEqual([
    'e3 webhook',
    'e1 gap_poll',
    'e2 gap_poll',
    { cursor: 'ev1:0', recovered: 2, truncated: true },
  ])
  expect(await push('c', { type: 'gap', cursor: 'stuck' })).toBe(503)
})

it.each([
  ['as soon as the computer wakes', 8 * HOUR_MS, 10_000],
  ['in time when its clock was set back', -8 * HOUR_MS, 59 * MINUTE_MS],
])('renews a subscription of an hour %s', async (_when, jumpMs, waitMs) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const subscribe = () => ({ id: 's', refreshBefore: new Date(Date.now() + HOUR_MS).toISOString() })
  const { subscription, heard } = await subscribed({ subscribe })
  vi.setSystemTime(Date.now() + jumpMs)
  await vi.advanceTimersByTimeAsync(waitMs - 1)
  expect(heard).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  await expect.poll(() => heard).toMatchObject([{ id: 's' }])
  await subscription.close()
})

it('renews a minute early, or halfway when there is less time', () => {
  const delays = [3_600_000, 90_000, -5].map((leftMs) => renewalDelayMs(new Date(leftMs).toISOString(), 0))
  expect([...delays, renewalDelayMs('soon', 0)]).toEqual([3_540_000, 45_000, 250, undefined])
})

const SSE = { headers: { 'content-type': 'Text/Event-Stream' } }

it.each([
  [
    new Response(
      'data: {"method":"x"}\n\ndata: {"id":1,\r\ndata: "result":{"a":1}}\r\n\r\ndata: {"id":9,"result":{}}',
      SSE,
    ),
    '{"a":1}',
  ],
  [Response.json({ error: { code: -32024, message: 'No.' } }, { status: 403 }), '-32024 No.'],
  [new Response('<html>', { status: 500 }), '-32000 MCP m failed with HTTP 500: <html>'],
  [new Response(''), '-32603 MCP m returned malformed JSON-RPC result.'],
])("reads any server's answer (%#)", async (response, outcome) => {
  const answer = new McpRemoteEventsClient({ url: URL, fetch: async () => response }).call('m')
  expect(await answer.then(JSON.stringify, ({ code, message }) => `${code} ${message}`)).toBe(outcome)
})
