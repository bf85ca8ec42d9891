import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { createServer as createPlainServer, type Server, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { activeTurn, CodexAppServer, didNothing, steerTurn } from './codexAppServer'

type Request = { method: string; id?: number; params: unknown }

async function listening(server: Server): Promise<string> {
  const folder = mkdtempSync(join(tmpdir(), 'varlo-'))
  onTestFinished(() => {
    server.close()
    rmSync(folder, { recursive: true })
  })
  await once(server.listen(join(folder, 's')), 'listening')
  return join(folder, 's')
}

/** An app server that answers a request with whatever messages `answer` gives. */
async function openScripted(answer: (request: Request, socket: WebSocket) => object[]) {
  const server = createServer()
  const requests: Request[] = []
  const notifications: string[] = []
  new WebSocketServer({ server }).on('connection', (socket) =>
    socket.on('message', (data) => {
      const request: Request = JSON.parse(data.toString())
      requests.push(request)
      if (request.id === undefined) return
      const answers = request.id === 1 ? [{ id: 1, result: { userAgent: 'codex/1' } }] : answer(request, socket)
      for (const message of answers) socket.send(JSON.stringify(message))
    }),
  )
  const onNotification = (method: string) => void notifications.push(method)
  const codex = await CodexAppServer.open(await listening(server), 5000, { onNotification })
  onTestFinished(() => codex.close())
  return { codex, requests, notifications }
}

it("steers the running turn, past the server's own requests and notifications", async () => {
  const { codex, requests, notifications } = await openScripted(({ id }) => [
    { method: 'item/requestApproval', id },
    { method: 'turn/started', params: {} },
    { id, error: null, result: { data: [{ id: 'turn-7', status: 'inProgress' }] } },
  ])
  await steerTurn(codex, 'thread', (await activeTurn(codex, 'thread')) ?? '', 'Hi', ['/a.png'])
  expect(codex.userAgent).toBe('codex/1')
  expect(new Set(notifications)).toEqual(new Set(['turn/started']))
  expect(requests.map(({ method }) => method).join()).toBe(
    'initialize,initialized,thread/resume,thread/turns/list,turn/steer',
  )
  expect(requests.at(-1)?.params).toEqual({
    threadId: 'thread',
    expectedTurnId: 'turn-7',
    input: [
      { type: 'text', text: 'Hi' },
      { type: 'localImage', path: '/a.png' },
    ],
  })
})

it('tells a call that did nothing from one that may have acted', async () => {
  const { codex } = await openScripted(({ method, id }, socket) => {
    if (method === 'leave') socket.close()
    return method === 'refuse' ? [{ id, error: { message: 'No.' }, result: {} }] : []
  })
  const outcome = (method: string, timeoutMs?: number) =>
    codex.call(method, {}, timeoutMs).catch((error: Error) => [error.message, didNothing(error)])
  expect(await outcome('refuse')).toEqual(['No.', true])
  expect(await outcome('ponder', 20)).toEqual(["Codex's app server didn't answer ponder.", false])
  expect(await outcome('leave')).toEqual(["Codex's app server closed the connection before it answered.", false])
  expect(await outcome('late')).toEqual(["Codex's app server closed the connection.", true])
})

it.each<[string, number, (socket: Socket) => unknown]>([
  ["didn't answer.", 50, () => {}],
  ['closed the connection before it answered.', 5000, (socket) => socket.end()],
  ['refused the connection: HTTP/1.1 403 No', 5000, (socket) => socket.write('HTTP/1.1 403 No\r\n\r\n')],
])('fails to open a server that %s', async (words, timeoutMs, act) => {
  const path = await listening(createPlainServer((socket) => socket.once('data', () => act(socket))))
  await expect(CodexAppServer.open(path, timeoutMs)).rejects.toThrow(`Codex's app server ${words}`)
})
