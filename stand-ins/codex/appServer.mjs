import { once } from 'node:events'
import { mkdirSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { dirname } from 'node:path'
import { WebSocket, WebSocketServer } from 'ws'

// JSON-RPC without the `jsonrpc` member, one message per WebSocket frame, over a Unix socket.

/** Gives a function that sends a notice to every client. When `answer` gives nothing, the client is cut off instead. */
export async function serveAppServer(socketPath, answer) {
  mkdirSync(dirname(socketPath), { recursive: true })
  rmSync(socketPath, { force: true })
  const server = createServer().listen(socketPath)
  const sockets = new WebSocketServer({ server }).on('connection', (socket) => {
    socket.on('error', () => {})
    socket.on('message', async (data) => {
      const { id, method, params } = JSON.parse(data)
      if (id === undefined) return
      try {
        const result = await answer(method, params)
        if (result) socket.send(JSON.stringify({ id, result }))
        else socket.terminate()
      } catch (error) {
        socket.send(JSON.stringify({ id, error: { code: -32600, message: error.message } }))
      }
    })
  })
  await once(server, 'listening')
  return (method, params) => {
    for (const client of sockets.clients) client.send(JSON.stringify({ method, params }))
  }
}

/** As the screen: it ends with its server. */
export async function attachToAppServer(socketPath, onNotice) {
  const socket = new WebSocket(`ws+unix:${socketPath}`)
  socket.on('close', () => process.exit(1)).on('message', (data) => onNotice(JSON.parse(data)))
  await once(socket, 'open')
  return (method, params) => socket.send(JSON.stringify({ id: 1, method, params }))
}
