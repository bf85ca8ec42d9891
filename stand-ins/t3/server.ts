import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { WebSocketServer } from 'ws'
import { listenOnLoopback } from '../shared/loopback'
import { Orchestration } from './orchestration'
import { type Fault, serveSocket } from './socket'

const TOOL = fileURLToPath(new URL('./main.mjs', import.meta.url))

/** Serves on a free port, with one project: a git repository in `folder`. */
export async function serveT3(folder: string) {
  const orchestration = new Orchestration()
  const project = orchestration.addProject(join(folder, 'shop'), 'github.com/acme/shop')
  const behaviour = { sessionSeconds: 30 * 24 * 3600, historyStatus: 200, opensSockets: true }
  const faults = new Map<string, Fault>()
  const [pairingTokens, sessions, tickets] = [new Set<string>(), new Set<string>(), new Set<string>()]
  const secret = randomUUID()
  const issue = (held: Set<string>) => [...held.add(randomUUID())].at(-1) ?? ''

  function runTool(words: string[]): unknown {
    if (words.slice(0, 3).join(' ') === 'auth pairing create') return { credential: issue(pairingTokens) }
    return [...orchestration.threads.values()].map(({ id, record }) => ({ ...record, threadId: id }))
  }

  /** A status, or the JSON of a success. */
  function route({ url = '', headers }: IncomingMessage, body: Buffer): unknown {
    const { pathname, searchParams } = new URL(url, 'http://t3')
    if (pathname === '/tool') {
      const call = JSON.parse(String(body))
      return call.secret === secret ? runTool(call.words) : 401
    }
    if (pathname === '/oauth/token') {
      const form = new URLSearchParams(String(body))
      if (!pairingTokens.delete(form.get('subject_token') ?? '')) return 401
      return {
        token_type: 'Bearer',
        access_token: issue(sessions),
        scope: form.get('scope'),
        expires_in: behaviour.sessionSeconds,
      }
    }
    const uploadId = /^\/uploads\/(.+)/.exec(pathname)?.[1] ?? ''
    if (orchestration.uploads.has(uploadId)) return orchestration.uploads.set(uploadId, body) && {}
    if (!sessions.has(headers.authorization?.replace('Bearer ', '') ?? '')) return 401
    if (pathname === '/api/auth/websocket-ticket') return { ticket: issue(tickets) }
    const threadId = /^\/api\/orchestration\/threads\/(.+)\/history$/.exec(pathname)?.[1]
    if (!threadId) return 404
    if (behaviour.historyStatus !== 200) return behaviour.historyStatus
    return orchestration.history(decodeURIComponent(threadId), searchParams.get('cursor') ?? '')
  }

  const server = createServer(async (request, response) => {
    const answer = route(request, await buffer(request))
    if (typeof answer === 'number') response.writeHead(answer).end()
    else response.end(JSON.stringify(answer))
  })
  const sockets = new WebSocketServer({ noServer: true })
  server.on('upgrade', (request, stream, head) => {
    const query = new URL(request.url ?? '', 'http://t3').searchParams
    stream.on('error', () => {})
    if (!tickets.delete(query.get('wsTicket') ?? '') || query.get('orchestrationProtocol') !== '2') stream.destroy()
    else if (behaviour.opensSockets)
      sockets.handleUpgrade(request, stream, head, (socket) => serveSocket(socket, orchestration, faults))
  })
  const port = await listenOnLoopback(server)
  const url = `http://127.0.0.1:${port}`
  writeFileSync(join(folder, 'server.json'), JSON.stringify({ url, secret }))

  function dropSockets(): void {
    for (const socket of sockets.clients) socket.terminate()
  }

  function quit(): void {
    server.close()
    server.closeAllConnections()
    dropSockets()
  }

  return Object.assign(orchestration, {
    url,
    project,
    behaviour,
    faults,
    /** For whatever is to find its `t3` program. */
    env: { VARLO_T3: TOOL, T3_STAND_IN_HOME: folder },
    pairingToken: () => issue(pairingTokens),
    dropSockets,
    endSessions() {
      sessions.clear()
      dropSockets()
    },
    /** Its threads are still there when it opens again. */
    quit,
    open: () => once(server.listen(port, '127.0.0.1'), 'listening'),
    close() {
      quit()
      for (const thread of orchestration.threads.values()) thread.activeTurn?.life.abort()
    },
  })
}
