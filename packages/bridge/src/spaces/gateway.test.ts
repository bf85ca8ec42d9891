import { once } from 'node:events'
import { Agent, get, type ServerResponse } from 'node:http'
import { connect } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, it, onTestFinished } from 'vitest'
import { PATIENTLY } from '../testing/bridgeInProcess'
import { serveHttp } from '../testing/httpServer'
import { defaultGatewayHosts, SpaceGateway } from './gateway'
import { mediaTicketsIn } from './mediaTickets'
import { gatewayPlace } from './spacesOption'

const UPGRADE = 'connection: upgrade\r\nupgrade: websocket\r\n'

async function started(options: ConstructorParameters<typeof SpaceGateway>[0] = {}) {
  const gateway = new SpaceGateway({ hosts: ['127.0.0.1'], ...options })
  onTestFinished(() => gateway.stop())
  const [base = ''] = await gateway.start()
  return { gateway, base, port: Number(new URL(base).port) }
}

/** Before a daemon that answers with what it was asked. Requests go as they are written, as no client would send them. */
async function withRoute() {
  const { gateway, base, port } = await started()
  const asked: string[] = []
  const daemon = await serveHttp(async (request, response) => {
    const { url = '', headers } = request
    asked.push(url)
    const body = url.endsWith('OpenMedia') ? await text(request) : JSON.stringify(headers)
    response.writeHead(200, { 'set-cookie': 'a=b' }).end(body)
  })
  const key = gateway.open(`${daemon}/base?x#y`, 'own')
  async function raw(line: string, rest = 'connection: close\r\n\r\n') {
    const socket = connect(port, '127.0.0.1')
    socket.write(`${line.replace('KEY', key)} HTTP/1.1\r\nhost: gateway\r\n${rest}`)
    const [answer] = await once(socket, 'data')
    socket.destroy()
    return Number(String(answer).split(' ')[1])
  }
  return { gateway, key, asked, raw, view: `${base}/v/${key}` }
}

it('relays the viewer and calls, and nothing that could leave the route', async () => {
  const { asked, raw } = await withRoute()
  const statuses = {
    'GET /v/KEY/viewer/': 200,
    'GET /v/KEY/viewer/app.js?x=1': 200,
    'POST /v/KEY/cua.env.v1.ComputerService/Screenshot': 200,
    'GET /v/KEY/cua.env.v1.ComputerService/Screenshot': 404,
    'POST /v/KEY/cua.env.v1.A/B/C': 404,
    'POST /v/KEY/viewer/': 404,
    'GET /v/KEY': 404,
    'GET /v/KEY/': 404,
    'GET /v/KEY/media': 404,
    'GET /v/KEYx/viewer/': 404,
    ...Object.fromEntries(
      ['..', '%2E%2e', 'a%2Fb', 'a%5c', 'a@b', 'a\\..', '/a'].map((bad) => [`GET /v/KEY/viewer/${bad}`, 400]),
    ),
  }
  for (const [line, status] of Object.entries(statuses)) expect([line, await raw(line)]).toEqual([line, status])
  expect(await raw('GET /v/KEY/viewer/', `${UPGRADE}\r\n`)).toBe(404)
  expect(await raw('GET /v/KEY/media', `${UPGRADE}\r\n`)).toBe(403)
  expect(asked).toEqual(['/base/viewer/', '/base/viewer/app.js?x=1', '/base/cua.env.v1.ComputerService/Screenshot'])
})

it("acts with the route's present ticket alone, also for a request hidden in another's body", async () => {
  const { gateway, key, view, asked, raw } = await withRoute()
  gateway.renew(key, 'fresh')
  const headers = { authorization: 'stolen', cookie: 'stolen', 'x-cua-env-authorization': 'stolen' }
  const answer = await fetch(`${view}/viewer/`, { headers })
  expect(answer.headers.has('set-cookie')).toBe(false)
  expect((await answer.text()).match(/stolen|Bearer \w+/g)).toEqual(['Bearer fresh'])

  const hidden = 'POST /hidden HTTP/1.1\r\nhost: daemon\r\ncontent-length: 0\r\n\r\n'
  await raw(
    'GET /v/KEY/viewer/',
    `transfer-encoding: chunked\r\n\r\n${hidden.length.toString(16)}\r\n${hidden}\r\n0\r\n\r\n`,
  )
  await fetch(`${view}/viewer/`)
  expect(asked).not.toContain('/hidden')
})

it('answers for a daemon that says too much or nothing', async () => {
  const { gateway, view, key } = await withRoute()
  const openMedia = (bytes: number) =>
    fetch(`${view}/cua.env.v1.StreamService/OpenMedia`, { method: 'POST', body: 'x'.repeat(bytes) })
  expect([(await openMedia(65_536)).status, (await openMedia(65_537)).status]).toEqual([200, 502])
  const silent = await fetch(`${view.replace(key, gateway.open('http://127.0.0.1:1'))}/viewer/`)
  expect([silent.status, await silent.text()]).toEqual([502, "The Space didn't answer."])
})

it('outlives a daemon that answers with a status that there is not', async () => {
  const { gateway, base } = await started()
  const daemon = await serveHttp(({ socket }) => socket.end('HTTP/1.1 099 Odd\r\ncontent-length: 0\r\n\r\n'))
  expect((await fetch(`${base}/v/${gateway.open(daemon)}/viewer/`)).status).toBe(502)
})

it('ends what a closed view has under way, and nothing that another one asks over the same connection', async () => {
  const { gateway, base } = await started()
  const asked: ServerResponse[] = []
  const daemon = await serveHttp((_request, response) => asked.push(response))
  const [first, second] = [gateway.open(daemon), gateway.open(daemon)]
  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  onTestFinished(() => agent.destroy())
  const ask = async (key: string) => {
    const [answer] = await once(get(`${base}/v/${key}/viewer/`, { agent }), 'response')
    return text(answer)
  }
  const answerNext = async (count: number) => {
    await expect.poll(() => asked.length, PATIENTLY).toBe(count)
    return asked.at(-1)?.end('shown')
  }
  await Promise.all([ask(first), answerNext(1)])
  const other = ask(second)
  await expect.poll(() => asked.length, PATIENTLY).toBe(2)
  gateway.close(first)
  await answerNext(2)
  expect(await other).toBe('shown')
  const cut = ask(second)
  await expect.poll(() => asked.length, PATIENTLY).toBe(3)
  gateway.close(second)
  await expect(cut).rejects.toThrow('socket hang up')
})

it('finds media tickets in either form of an answer, but not in its trailer', () => {
  const frame = (flag: number, ...bytes: number[]) => Buffer.from([flag, 0, 0, 0, bytes.length, ...bytes])
  const frames = [
    frame(0, 0x0a, 1, 9, 0x1d, 1, 2, 3, 4, 0x12, 1, 97),
    frame(0, 0x12, 1, 98),
    frame(0x80, 0x12, 1, 99),
    frame(0, 0x13),
  ]
  expect(mediaTicketsIn(Buffer.concat(frames))).toEqual(['a', 'b'])
  const asText = Buffer.from(frames.map((bytes) => bytes.toString('base64')).join(''))
  expect(mediaTicketsIn(asText, 'application/grpc-web-text')).toEqual(['a', 'b'])
})

it('listens on loopback and the tailnet alone, and on another port when its own is taken', async () => {
  const entry = (address: string) => ({
    address,
    internal: false,
    family: 'IPv4' as const,
    netmask: '',
    mac: '',
    cidr: null,
  })
  const addresses = ['192.168.1.2', '100.63.0.1', '100.64.0.1', '100.127.9.9', '100.128.0.1']
  expect(defaultGatewayHosts({ eth0: addresses.map(entry) })).toEqual(['127.0.0.1', '100.64.0.1', '100.127.9.9'])
  expect(gatewayPlace({ VARLO_SPACE_GATEWAY_HOSTS: ' , ', VARLO_SPACE_GATEWAY_PORT: '70000' })).toEqual({ port: 3219 })
  const { port } = await started()
  expect((await started({ hosts: ['192.0.2.1', '127.0.0.1'], port })).port).not.toBe(port)
  await expect(started({ hosts: ['192.0.2.1'] })).rejects.toThrow('could not listen on any address')
})
