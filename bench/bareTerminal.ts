/*
 * Runs a shell command in a pseudo-terminal, either on its own or joined to a local WebSocket.
 * Each connection gets a program of its own, whose output goes to the socket as it comes and which
 * is killed when the socket closes.
 */
import { once } from 'node:events'
import { ptyHost } from '@varlo/bridge/terminals/ptyHost'
import { isRecord } from '@varlo/protocol'
import { onTestFinished } from 'vitest'
import { WebSocketServer } from 'ws'

/** A pseudo-terminal on a WebSocket and nothing else, to compare ours with. Answers the socket's address. */
export async function serveBareTerminal(command: string): Promise<string> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  server.on('connection', (socket) => {
    const program = spawnBare(command)
    program.onData((data) => socket.send(data))
    socket.on('message', (data) => program.write(data.toString())).on('close', () => program.kill())
  })
  onTestFinished(() => void server.close())
  // Port 0 lets the system choose one, so the address is known only once the server listens.
  await once(server, 'listening')
  const address = server.address()
  return `ws://127.0.0.1:${isRecord(address) && address.port}`
}

export function spawnBare(command: string) {
  return ptyHost.spawn('/bin/sh', ['-c', command], { name: 'xterm', cols: 120, rows: 30, cwd: '/', env: process.env })
}
