import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { CDPSession } from 'playwright-core'

/** One of the browser's pages or frames, or without an id the browser itself. */
export interface Session {
  send: CDPSession['send']
  on: CDPSession['on']
}

interface Message {
  id?: number
  result?: unknown
  error?: { message: string }
  method: string
  params: object
  sessionId?: string
}

/** The installed Chromium, driven over its debugging pipe. It ends with this process. */
export class Browser {
  private readonly sessions = new Map<string, EventEmitter & Session>()
  private readonly waiting = new Map<number, (answer: Message) => void>()
  private readonly input: Writable
  private lastId = 0

  constructor(profile: string, switches: string[]) {
    const own = ['--remote-debugging-pipe', '--headless=new', '--no-startup-window', '--no-first-run', '--mute-audio']
    const asRoot = process.getuid?.() === 0 ? ['--no-sandbox'] : []
    const args = [...own, ...asRoot, `--user-data-dir=${profile}`, ...switches]
    const child = spawn('chromium', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] })
    this.input = child.stdio[3] as Writable
    this.input.on('error', () => {})
    let received = ''
    ;(child.stdio[4] as Readable).setEncoding('utf8').on('data', (chunk) => {
      const messages = (received + chunk).split('\0')
      received = messages.pop() ?? ''
      for (const message of messages) this.take(JSON.parse(message))
    })
    process.on('exit', () => child.kill('SIGKILL'))
  }

  session(id = ''): Session {
    const known = this.sessions.get(id)
    if (known) return known
    const send = (method: string, params: object = {}) => this.request({ method, params, sessionId: id || undefined })
    const session = Object.assign(new EventEmitter(), { send }) as unknown as EventEmitter & Session
    this.sessions.set(id, session)
    return session
  }

  private request(message: object): Promise<unknown> {
    const id = ++this.lastId
    this.input.write(`${JSON.stringify({ ...message, id })}\0`)
    return new Promise((resolve, reject) => {
      this.waiting.set(id, ({ result, error }) => (error ? reject(new Error(error.message)) : resolve(result)))
    })
  }

  private take(message: Message): void {
    if (message.id === undefined) this.sessions.get(message.sessionId ?? '')?.emit(message.method, message.params)
    else this.waiting.get(message.id)?.(message)
  }
}
