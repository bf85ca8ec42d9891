import { setTimeout as sleep } from 'node:timers/promises'
import { note } from '../shared/log.mjs'
import { Thread } from './thread.mjs'

const FILE_READ_MS = 500

/** An app server with its threads. What is typed goes to the newest. */
export class Server {
  #threads = []
  /** What goes wrong next, once for each entry: `refuse steer`, `swallow start` and so on. */
  #faults = []

  constructor(hooks, notify) {
    this.hooks = hooks
    this.notify = notify
  }

  answer(method, params) {
    if (method === 'initialize') return { userAgent: `${params.clientInfo.name}/0.166.0 (stand-in)` }
    if (method === 'config/read') return { config: { projects: null } }
    if (method === 'hooks/list') return { data: [{ hooks: this.hooks.listed }] }
    if (method === 'thread/loaded/list')
      return { data: this.#threads.filter(({ isLoaded }) => isLoaded).map(({ id }) => id) }
    if (method === 'standIn/type') return this.#type(params.line) ?? {}
    const thread = this.#threads.find(({ id }) => id === params.threadId)
    if (!thread) throw new Error(`No thread ${params.threadId}.`)
    // One from before lies in a file.
    if (method === 'thread/read') return sleep(thread.isEarlier ? FILE_READ_MS : 0, { thread: thread.facts })
    if (method === 'turn/steer' || method === 'turn/start')
      return this.#put(thread, method.slice('turn/'.length), params)
    if (thread.turns.length === 0) throw new Error('The thread has no first message yet.')
    if (method === 'thread/turns/list') return { data: thread.turns.toReversed().slice(0, params.limit) }
    if (method !== 'thread/resume') throw new Error(`Unknown method ${method}.`)
    thread.isLoaded = true
    return { thread: thread.facts }
  }

  note(entry, text) {
    note(process.env.CODEX_STAND_IN_LOG, entry)
    if (text) this.notify('standIn/shown', { text })
  }

  #type(line) {
    const [verb, ...ways] = line.trim().split(' ')
    if (['refuse', 'swallow', 'mute'].includes(verb)) this.#faults.push(...ways.map((way) => `${verb} ${way}`))
    else if (verb === '/quit') this.#threads.at(-1).isLoaded = false
    else if (line === '/resume last') {
      const [thread] = this.#threads.splice(-2, 1)
      this.#threads.push(thread)
      this.notify('thread/goal/cleared', { threadId: thread.id })
    } else if (['/new', '/side', '/resume'].includes(verb))
      this.#threads.push(new Thread(this, { ephemeral: verb === '/side', isEarlier: verb === '/resume' }))
    else this.#threads.at(-1).type(line)
    this.note({ type: 'typed', line })
  }

  #put(thread, how, { input: [{ text }], expectedTurnId }) {
    const fault = this.#faults.find((entry) => entry.endsWith(` ${how}`))
    if (fault) this.#faults.splice(this.#faults.indexOf(fault), 1)
    if (fault?.startsWith('refuse')) throw new Error(`Told to refuse this ${how}.`)
    if (fault?.startsWith('swallow')) return undefined
    if (how === 'steer' && thread.runningTurn?.id !== expectedTurnId) throw new Error('That turn is not running.')
    thread.put(how, text)
    this.note({ type: 'taken', how })
    return fault ? undefined : {}
  }
}
