import { once } from 'node:events'
import { mkdirSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { dirname } from 'node:path'
import { WebSocket, WebSocketServer } from 'ws'

// JSON-RPC without the `jsonrpc` member, one message per WebSocket frame, over a Unix socket.

export async function serveAppServer(socketPath, answer) {
  mkdirSync(dirname(socketPath), { recursive: true })
  rmSync(socketPath, { force: true })
  const server = createServer().listen(socketPath)
  new WebSocketServer({ server }).on('connection', (socket) => {
    socket.on('error', () => {})
    socket.on('message', (data) => {
      const { id, method, params } = JSON.parse(data)
      if (id === undefined) return
      try {
        socket.send(JSON.stringify({ id, result: answer(method, params) }))
      } catch (error) {
        socket.send(JSON.stringify({ id, error: { code: -32600, message: error.message } }))
      }
    })
  })
  await once(server, 'listening')
}

export async function callAppServer(socketPath, method, params) {
  const socket = new WebSocket(`ws+unix:${socketPath}`)
  await once(socket, 'open')
  socket.send(JSON.stringify({ id: 1, method, params }))
  const [data] = await once(socket, 'message')
  socket.close()
  return JSON.parse(data)
}
