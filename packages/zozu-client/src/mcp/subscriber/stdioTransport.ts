import { type ChildProcess, spawn } from 'node:child_process'
import type { Env } from '../../home'
import { type Message, readMessages, writeMessage } from '../jsonLines'

export interface Transport {
  start(): unknown
  send(message: object): Promise<void>
  close(): unknown
  onmessage?(message: Message): void
  onerror?(error: Error): void
  onclose?(): void
}

/** An MCP server as a child process, which starts with the transport and ends with it. */
export function spawnStdioTransport(command: string, args: string[] = [], env: Env = {}): Transport {
  let child: ChildProcess | undefined
  let isClosed = false
  const report = (error: Error) => transport.onerror?.(error)

  const transport: Transport = {
    start() {
      const started = spawn(command, args, {
        env: { ...process.env, ...env },
        stdio: ['pipe', 'pipe', 'ignore'],
        windowsHide: true,
      })
      child = started
      // It shows as a failed send, or as the child's end.
      started.stdin.on('error', () => {})
      readMessages(started.stdout, (message) => transport.onmessage?.(message), report)
      started.on('error', report).on('close', (code, signal) => {
        if (!isClosed && code !== 0)
          report(new Error(`The MCP server ended ${signal ? `by ${signal}` : `with code ${code}`}.`))
        transport.close()
      })
    },
    send: (message) => writeMessage(child?.stdin ?? undefined, message),
    close() {
      if (isClosed) return
      isClosed = true
      child?.stdin?.end()
      child?.kill()
      // A server that hangs must not keep us waiting for its end.
      child?.stdout?.destroy()
      child?.unref()
      transport.onclose?.()
    },
  }
  return transport
}
