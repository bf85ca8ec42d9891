import { randomUUID } from 'node:crypto'
import { Lines } from '../shared/lines.mjs'
import { note } from '../shared/log.mjs'
import { runProgram } from '../shared/programs.mjs'

/** One Codex session: typed lines are its turns, and its app server can add to them. */
export class Thread {
  #id = randomUUID()
  #lines = new Lines(process.stdin)
  #turn
  /** The ways of delivering that fail the next time, once for each entry. */
  #refusals = []

  async run() {
    this.#note({ type: 'started', threadId: this.#id }, `Codex stand-in, thread ${this.#id}`)
    for (let line = await this.#lines.next(); line !== undefined; line = await this.#lines.next()) {
      this.#turn = { id: randomUUID(), status: 'inProgress' }
      await this.#takeStep(...line.trim().split(/ (.*)/))
      this.#turn.status = 'completed'
      this.#note({ type: 'turn' })
    }
  }

  answer(method, params) {
    if (method === 'initialize') return { userAgent: 'codex-stand-in/0.166.0' }
    if (params.threadId !== this.#id) throw new Error(`No thread ${params.threadId}.`)
    switch (method) {
      case 'thread/resume':
        return { thread: { id: this.#id } }
      case 'thread/turns/list':
        return { data: this.#turn ? [this.#turn] : [] }
      case 'turn/steer':
        if (this.#turn?.status !== 'inProgress' || this.#turn.id !== params.expectedTurnId) {
          throw new Error('That turn is not running.')
        }
        return this.#hear('steer', params.input[0].text)
      case 'standIn/queue':
        return this.#hear('queue', params.text)
      default:
        throw new Error(`Unknown method ${method}.`)
    }
  }

  async #takeStep(verb, rest) {
    if (verb === 'refuse') this.#refusals.push(...rest.split(' '))
    if (verb === 'run') {
      const output = await runProgram({ command: rest, env: { CODEX_THREAD_ID: this.#id } })
      this.#note({ type: 'ran', command: rest, ...output }, output.stdout + output.stderr)
    }
    if (verb === 'wait') {
      this.#note({ type: 'waiting' }, 'Thinking…')
      await this.#lines.next()
    }
  }

  #hear(how, text) {
    if (this.#refusals.includes(how)) {
      this.#refusals.splice(this.#refusals.indexOf(how), 1)
      this.#note({ type: 'refused', how })
      throw new Error(`Told to refuse this ${how}.`)
    }
    this.#note({ type: 'heard', how, text }, text)
    return {}
  }

  #note(entry, shown) {
    note(process.env.CODEX_STAND_IN_LOG, entry, shown)
  }
}
