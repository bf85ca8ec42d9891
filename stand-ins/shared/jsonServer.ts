import { createServer } from 'node:http'
import { text } from 'node:stream/consumers'
import { onTestFinished } from 'vitest'
import { listenOnLoopback } from './loopback'

export interface Asked {
  method: string
  path: string
  query: Record<string, string>
  bearer: string | undefined
  body: string
}

export interface Reply {
  status?: number
  json?: unknown
  location?: string
}

/** A route is a method and a pattern for the whole path; it is given the pattern's groups. */
export type Routes = Record<string, (asked: Asked, ...groups: string[]) => Reply | Promise<Reply>>

/** On loopback, until the test ends. Answers its address. `first` may answer in a route's place. */
export async function serveRoutes(routes: Routes, first?: (asked: Asked) => Reply | undefined): Promise<string> {
  const server = createServer(async (request, response) => {
    const { pathname: path, searchParams } = new URL(request.url ?? '', 'http://stand-in')
    const bearer = request.headers.authorization?.replace(/^Bearer /, '')
    const query = Object.fromEntries(searchParams)
    const asked = { method: request.method ?? '', path, query, bearer, body: await text(request) }
    const { status, json = {}, location } = first?.(asked) ?? (await route(routes, asked))
    response.writeHead(
      status ?? (location ? 302 : 200),
      location ? { location } : { 'content-type': 'application/json' },
    )
    response.end(JSON.stringify(json))
  })
  const port = await listenOnLoopback(server)
  onTestFinished(() => server.close().closeAllConnections())
  return `http://127.0.0.1:${port}`
}

function route(routes: Routes, asked: Asked): Reply | Promise<Reply> {
  for (const [pattern, answer] of Object.entries(routes)) {
    const match = new RegExp(`^${pattern}$`).exec(`${asked.method} ${asked.path}`)
    if (match) return answer(asked, ...match.slice(1))
  }
  return { status: 404 }
}
