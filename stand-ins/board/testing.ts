import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { setTimeout as sleep } from 'node:timers/promises'
import { onTestFinished } from 'vitest'
import { listenOnLoopback } from '../shared/loopback'
import { Posts, Refusal } from './posts'
import { Bytes, type Request, router } from './routes'
import { Tasks } from './tasks'

export { BRIDGE_ACTOR } from './routes'

export const BOARD_TOKEN = 'board-token'

export interface Fault {
  /** Whether the board does what it was asked before its answer goes wrong. */
  acts?: boolean
  /** A status in place of the real answer (with 200, an empty object), a broken line, or silence on an open one. */
  answer?: number | 'lost' | 'never'
  /** How long the answer is held back. */
  delayMs?: number
  /** How long the board takes to act, though the caller may be gone by then. */
  actsAfterMs?: number
}

/** An outside board on loopback, which ends with the test. Its people act through `posts` and `tasks`. */
export async function startBoard() {
  const posts = new Posts()
  const tasks = new Tasks(posts)
  const route = router(posts, tasks, () => `${url}/store`)
  const planned: { line: RegExp; fault: Fault }[] = []

  const server = createServer((incoming, response) => void serve(incoming, response).catch(() => response.destroy()))
  const port = await listenOnLoopback(server)
  onTestFinished(() => server.close().closeAllConnections())
  const url: string = `http://127.0.0.1:${port}`

  const board = {
    url,
    posts,
    tasks,
    /** Method and path of every request so far. */
    requests: [] as string[],
    /** Asked for every request that no planned fault meets, with its body as text. */
    faultFor: (_line: string, _text: string): Fault | undefined => undefined,
    /** For the next request of this kind. */
    failOnce: (line: RegExp, fault: Fault) => void planned.push({ line, fault }),
  }

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const { pathname, searchParams: query } = new URL(incoming.url ?? '', url)
    const line = `${incoming.method} ${pathname}`
    const closed = new Promise((resolve) => response.on('close', resolve))
    const request = { line, query, headers: incoming.headers, bytes: await buffer(incoming), closed }
    board.requests.push(line)
    const index = planned.findIndex((plan) => plan.line.test(line))
    const fault = (index >= 0 ? planned.splice(index, 1)[0]?.fault : board.faultFor(line, String(request.bytes))) ?? {}
    if (fault.actsAfterMs) await sleep(fault.actsAfterMs)
    const real = fault.answer === undefined || fault.acts ? await act(request) : undefined
    if (fault.delayMs) await sleep(fault.delayMs)
    if (fault.answer === 'never') return
    if (fault.answer === 'lost') return void response.destroy()
    // Each failure has a number of its own, as those of hosted services have.
    const failure = asJson(Number(fault.answer), fault.answer === 200 ? {} : { request: board.requests.length })
    const { status, type, bytes } = fault.answer === undefined && real ? real : failure
    response.writeHead(status, { 'content-type': type }).end(bytes)
  }

  async function act(request: Request) {
    // The store of large files is another service, to which the token must never be sent.
    const wanted = request.line.startsWith('PUT /store/') ? undefined : `Bearer ${BOARD_TOKEN}`
    if (request.headers.authorization !== wanted) return asJson(401, { error: 'unauthorized' })
    try {
      const answer = await route(request)
      return answer instanceof Bytes ? { status: 200, ...answer } : asJson(200, answer ?? {})
    } catch (error) {
      if (error instanceof Refusal) return asJson(error.status, { error: error.message })
      throw error
    }
  }

  return board
}

function asJson(status: number, value: unknown) {
  return { status, type: 'application/json', bytes: Buffer.from(JSON.stringify(value)) }
}
