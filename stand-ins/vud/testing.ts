import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { text } from 'node:stream/consumers'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { serveHttp } from '@varlo/bridge/testing/httpServer'
import { onTestFinished } from 'vitest'
import { type Session, TERMINAL, VudTab } from './tab'

const VUD_PROGRAM = fileURLToPath(new URL('./main.mjs', import.meta.url))
const TEXT = { type: 'string' } as const
const FLAG = { type: 'boolean' } as const
const OPTIONS = {
  ...{ server: { ...TEXT, short: 'S' }, session: { ...TEXT, short: 's' }, block: { ...TEXT, short: 'b' } },
  ...{ cwd: { ...TEXT, short: 'c' }, window: TEXT, autostart: TEXT, focus: TEXT, json: FLAG, interactive: FLAG },
} as const

/** Vud's server, inside the test. Whoever gets its `env` has its command line. */
export async function startVud() {
  const vud = new Vud()
  const url = await serveHttp((request, response) => void vud.answer(request, response))
  onTestFinished(() => {
    for (const tab of vud.tabs) tab.close()
  })
  return Object.assign(vud, { env: { VARLO_VUD: VUD_PROGRAM, VUD_SERVER: url } })
}

class Vud {
  readonly sessions: Session[] = []
  readonly tabs: VudTab[] = []
  isRunning = true
  /** Else it opens a tab without ever saying so. */
  confirmsTabs = true
  private readonly followers = new Map<ServerResponse, Session>()

  addSession(label: string): Session {
    const session = { id: `ses_${randomUUID().slice(0, 8)}`, label }
    this.sessions.push(session)
    return session
  }

  addTab(opening: ConstructorParameters<typeof VudTab>[0]): VudTab {
    const tab = new VudTab(opening, (...event) => this.publish(...event))
    this.tabs.push(tab)
    return tab
  }

  tab(id: string | undefined): VudTab {
    return this.tabs.find((tab) => tab.id === id) ?? fail(`no block ${id}`)
  }

  async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { words, env } = JSON.parse(await text(request))
    try {
      if (!this.isRunning) fail('no server is running')
      const tabsBefore = this.tabs.length
      const answer = this.run(words, env, response)
      if (answer && (this.confirmsTabs || this.tabs.length === tabsBefore)) response.end(JSON.stringify(answer))
    } catch (error) {
      response.writeHead(400).end(`${error}\nSee vud --help.\n`)
    }
  }

  private run(words: string[], env: NodeJS.ProcessEnv, response: ServerResponse): object | undefined {
    const end = words.includes('--') ? words.indexOf('--') : words.length
    const { values, positionals } = parseArgs({ args: words.slice(0, end), options: OPTIONS, allowPositionals: true })
    if (values.autostart !== 'false') fail('this call could start a server')
    const [action, ...rest] = positionals
    const opening = { program: words.slice(end + 1), cwd: values.cwd, env }
    if (action === 'ls') return { sessions: this.sessions.map(({ id, label }) => ({ session_id: id, label })) }
    if (action === 'new') {
      const session = this.addSession(rest[0] ?? '')
      const { id } = this.addTab({ ...opening, session, title: values.window ?? '' })
      return { session_id: session.id, initial_windows: [{ block_ids: [id] }] }
    }
    const session = this.sessions.find(({ id }) => id === values.session) ?? fail(`no session ${values.session}`)
    if (action === 'events') return this.follow(session, response)
    const [verb, first = '', second = ''] = rest
    if (action === 'block')
      return verb === 'close' ? (this.tab(first).close() ?? {}) : this.call(values.block, first, second)
    if (verb === 'new') return { block_ids: [this.addTab({ ...opening, session, title: first }).id] }
    const open = this.tabs.filter((tab) => tab.session === session && tab.isOpen)
    return {
      windows: open.map(({ id, title }) => ({
        label: title,
        layers: [{ blocks: [{ block_id: id, creator_name: TERMINAL }] }],
      })),
    }
  }

  private call(block: string | undefined, method: string, request: string): object {
    const tab = this.tab(block)
    if (method === 'program_status') return { records: tab.status ? [tab.status] : [] }
    const { columns, rows } = JSON.parse(request)
    tab.resize(columns, rows)
    return {}
  }

  private follow(session: Session, response: ServerResponse): undefined {
    this.followers.set(response, session)
    response.on('close', () => this.followers.delete(response)).write('{"type":"subscribed"}\n')
  }

  private publish({ id, session }: VudTab, name: string, payload: object): void {
    const event = { type: 'block_event', payload: { block_id: id, creator_name: TERMINAL, name, payload } }
    const line = JSON.stringify({ type: 'session_event', payload: { session_id: session.id, event } })
    for (const [response, followed] of this.followers) if (followed === session) response.write(`${line}\n`)
  }
}

function fail(words: string): never {
  throw new Error(words)
}
