import { once } from 'node:events'
import { createServer, type RequestListener } from 'node:http'
import { isRecord } from '@varlo/protocol'
import { onTestFinished } from 'vitest'

/** Serves until the test is over, and gives its address. */
export async function serveHttp(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, '127.0.0.1')
  onTestFinished(() => server.close().closeAllConnections())
  await once(server, 'listening')
  const address = server.address()
  return `http://127.0.0.1:${isRecord(address) && address.port}`
}
