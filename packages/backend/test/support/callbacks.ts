import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { Webhook } from 'standardwebhooks'
import { onTestFinished } from 'vitest'
import type { Room } from './rooms'

const SECRET = `whsec_${Buffer.alloc(32, 7).toString('base64')}`

/** One JSON-RPC request to `/mcp`. */
export async function askMcp(room: Room, token: string, method: string, params?: object) {
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params })
  const response = await room.fetch('/mcp', { method: 'POST', headers: { authorization: `Bearer ${token}` }, body })
  return { status: response.status, ...(await response.json()) }
}

/** A subscriber's webhook, whose signatures the package `standardwebhooks` checks. It ends with the test. */
export async function serveCallback() {
  const received: Record<string, unknown>[] = []
  const behaviour = { secret: SECRET, answersChallenge: true, statuses: [] as number[] }
  const server = createServer(async (request, response) => {
    const headers = Object.fromEntries(Object.entries(request.headers).map(([name, value]) => [name, String(value)]))
    const body = Object(new Webhook(behaviour.secret).verify(await text(request), headers))
    received.push({ ...body, webhookId: headers['webhook-id'] })
    if (body.type === 'verification') response.end(behaviour.answersChallenge ? JSON.stringify(body) : '{}')
    else response.writeHead(behaviour.statuses.shift() ?? 200).end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/hook?token=hidden`
  const wish = (name = 'zozu.message.addressed') => ({
    name,
    delivery: { mode: 'webhook', url, secret: behaviour.secret },
  })
  return { received, behaviour, url, wish }
}
