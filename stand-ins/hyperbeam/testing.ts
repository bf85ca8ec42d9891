import { readFileSync } from 'node:fs'
import { WebSocketServer } from 'ws'
import { type Asked, type Reply, serveRoutes } from '../shared/jsonServer'
import { serveAs } from '../shared/namedServer'
import { Session, type Viewer } from './session'

const API_KEY = 'sk_test_standInKey'

/** `trouble` sees each call first. It may wait, and answer in the service's place. */
export async function startHyperbeam() {
  const sessions: Session[] = []
  const profiles = new Map<string, string[]>()
  const behaviour: { trouble?: (asked: Asked) => Reply | undefined | Promise<Reply | undefined> } = {}
  const find = (id: string | undefined) => sessions.find((session) => session.id === id)

  const engine = (work: (asked: Asked, id: string) => Reply) => async (asked: Asked, id: string) =>
    (await behaviour.trouble?.(asked)) ?? (asked.bearer === API_KEY ? work(asked, id) : { status: 401 })
  const withSession = (work: (session: Session) => object) =>
    engine((_asked, id) => {
      const session = find(id)
      return session ? { json: work(session) } : { status: 404 }
    })

  const url = await serveRoutes({
    'POST /v0/vm': engine(({ body }) => {
      const session = new Session(JSON.parse(body), profiles)
      sessions.push(session)
      return { json: { session_id: session.id, embed_url: session.embedUrl, admin_token: session.adminToken } }
    }),
    'GET /v0/vm/(.+)': withSession(({ id, isOver }) => ({ id, termination_date: isOver ? new Date() : null })),
    'DELETE /v0/vm/(.+)': withSession((session) => {
      session.end()
      return { session_id: session.id }
    }),
    'POST /(.+)/(.+)': async (asked, id, name) => (await behaviour.trouble?.(asked)) ?? control(find(id), name, asked),
  })

  return {
    sessions,
    profiles,
    behaviour,
    /** The room's settings. */
    env: { HYPERBEAM_API_KEY: API_KEY, HYPERBEAM_API_URL: url },
    /** Serves the embed addresses, and gives the switches that lead a Chromium there. */
    serveViewers: () => serveViewers(find),
  }
}

function control(session: Session | undefined, name: string, { bearer, body }: Asked): Reply {
  if (!session || session.isOver) return { status: 404 }
  if (bearer !== session.adminToken) return { status: 401 }
  const [first, second] = JSON.parse(body)
  const viewer = session.viewers.get(first)
  if (name === 'tabs.update') session.open(first.url)
  else if (viewer && name === 'setPermissions') viewer.mayControl = !second.control_disabled
  else if (viewer && name === 'kick') session.remove(first)
  else return { status: 404 }
  return {}
}

async function serveViewers(find: (id: string | undefined) => Session | undefined): Promise<string[]> {
  const at = (path = '') => find(path.split(/[/?]/)[1])
  const { server, browserSwitches } = await serveAs('*.hyperbeam.com', (request, response) => {
    const headers = { 'content-type': 'text/javascript', 'access-control-allow-origin': '*' }
    response.writeHead(at(request.url)?.isOver === false ? 200 : 404, headers)
    response.end(readFileSync(new URL('./client.mjs', import.meta.url)))
  })
  new WebSocketServer({ server }).on('connection', (socket, request) => {
    const session = at(request.url)
    let viewer: Viewer | undefined
    socket
      .on('error', () => {})
      .on('message', async (text) => {
        const { userdata, click } = JSON.parse(String(text))
        if (userdata)
          viewer = await session?.connect(userdata, (type, data) => socket.send(JSON.stringify({ type, data })))
        if (click && viewer) session?.click(viewer)
      })
  })
  return browserSwitches
}
