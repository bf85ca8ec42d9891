import { createHash } from 'node:crypto'
import { type Posts, Refusal } from './posts'
import type { Tasks } from './tasks'

/** Whoever comes over HTTP with the board's token. */
export const BRIDGE_ACTOR = 'bridge'

const SIMPLE_UPLOAD_MAX_BYTES = 4 * 1024 * 1024

export interface Request {
  /** Method and path, such as "POST /messages". */
  line: string
  query: URLSearchParams
  headers: NodeJS.Dict<string | string[]>
  bytes: Buffer
  /** Settles when the caller has gone. */
  closed: Promise<unknown>
}

export class Bytes {
  constructor(
    readonly type: string,
    readonly bytes: Buffer,
  ) {}
}

type Route = (request: Request, id: string) => unknown

/** Answers what to send back, as JSON unless it is `Bytes`. */
export function router(posts: Posts, tasks: Tasks, storeUrl: () => string): (request: Request) => unknown {
  const tickets = new Map<string, { name: string; type: string; sha256: string; bytes?: Buffer }>()
  const json = ({ bytes }: Request) => JSON.parse(bytes.toString())

  const routes: Record<string, Route> = {
    'GET /me': () => ({ actor: BRIDGE_ACTOR }),
    'GET /events': (request) => longPoll(posts, request),

    'POST /messages': (request) => ({ message: posts.post(BRIDGE_ACTOR, json(request)) }),
    'GET /messages/:id': (_, id) => ({ message: posts.get(id) }),
    'POST /messages/:id/edit': (request, id) => posts.edit(BRIDGE_ACTOR, id, json(request).text),
    'POST /messages/:id/delete': (_, id) => posts.delete(BRIDGE_ACTOR, id),
    'POST /messages/:id/reactions': (request, id) =>
      posts.react(BRIDGE_ACTOR, id, json(request).emoji, json(request).remove),

    'GET /attachments/:id': (_, id) => {
      const { type, bytes } = found(posts.files.get(id))
      return new Bytes(type, bytes)
    },
    'POST /attachments': ({ headers, bytes }) => {
      if (bytes.length > SIMPLE_UPLOAD_MAX_BYTES) throw new Refusal(413, 'too_large')
      const name = decodeURIComponent(String(headers['x-board-filename']))
      return { attachment: { id: posts.keepFile(name, String(headers['content-type']), bytes) } }
    },
    'POST /attachments/uploads': (request) => {
      const id = `t${tickets.size + 1}`
      tickets.set(id, json(request))
      return { id, url: `${storeUrl()}/${id}` }
    },
    'PUT /store/:id': ({ bytes }, id) => void Object.assign(found(tickets.get(id)), { bytes }),
    'POST /attachments/uploads/:id': (_, id) => {
      const { name, type, sha256, bytes } = found(tickets.get(id))
      if (!bytes || createHash('sha256').update(bytes).digest('base64') !== sha256) throw new Refusal(400, 'bad_digest')
      return { attachment: { id: posts.keepFile(name, type, bytes) } }
    },

    'POST /tasks': (request) => ({ task: tasks.create(BRIDGE_ACTOR, json(request)) }),
    'GET /posts/:id': (_, id) => ({ message: found(tasks.byClientId.get(id)) }),
    'GET /tasks': ({ query }) => ({
      tasks: tasks
        .list()
        .filter(
          ({ channel, task }) => channel === query.get('channel') && task.needs.includes(query.get('needs') ?? ''),
        )
        .filter(({ task }) => !['completed', 'canceled'].includes(task.state))
        .map((message) => ({ message })),
    }),
    'POST /tasks/:id/needs': (request, id) => tasks.setNeeds(BRIDGE_ACTOR, id, json(request).needs),
    'POST /tasks/:id/claim': (request, id) => ({ claim: tasks.claim(BRIDGE_ACTOR, id, json(request).token) }),
    'POST /tasks/:id/complete': (request, id) => tasks.complete(BRIDGE_ACTOR, id, json(request), json(request).result),
    'POST /tasks/:id/release': (request, id) => tasks.release(BRIDGE_ACTOR, id, json(request)),
  }

  return (request) => {
    for (const [pattern, route] of Object.entries(routes)) {
      const match = new RegExp(`^${pattern.replace(':id', '([^/]+)')}$`).exec(request.line)
      if (match) return route(request, decodeURIComponent(match[1] ?? ''))
    }
    throw new Refusal(404, 'no_such_path')
  }
}

async function longPoll(posts: Posts, { query, closed }: Request) {
  const after = query.has('last') ? Math.max(0, posts.events.length - 1) : Number(query.get('after'))
  if (after >= posts.events.length && Number(query.get('wait')) > 0) {
    let wake = () => {}
    const woken = new Promise<void>((resolve) => {
      wake = resolve
    })
    const timer = setTimeout(wake, Number(query.get('wait')) * 1000)
    posts.onEvent.add(wake)
    await Promise.race([woken, closed])
    posts.onEvent.delete(wake)
    clearTimeout(timer)
  }
  return posts.pageAfter(query.get('channel') ?? '', after)
}

function found<T>(value: T | undefined): T {
  if (value === undefined) throw new Refusal(404, 'not_found')
  return value
}
