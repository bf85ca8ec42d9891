import { randomUUID } from 'node:crypto'
import { note } from '../shared/log.mjs'
import { runProgram } from '../shared/programs.mjs'

/** One session in the gateway: typed lines are its turns, and attached clients see its events and add to them. */
export class Session {
  #epoch = randomUUID()
  #seq = 0
  #generation = 0
  #isRunning = false
  #prompts = []
  #clients = new Set()
  #submissions = new Set()
  #images = []
  /** What goes wrong next, once for each entry: `refuse steer`, `mute submit` and so on. */
  #faults = []
  #goOn

  constructor(id) {
    this.id = id
  }

  type(line) {
    const [verb, rest] = line.trim().split(/ (.*)/)
    if (['refuse', 'swallow', 'mute'].includes(verb))
      this.#faults.push(...rest.split(' ').map((way) => `${verb} ${way}`))
    else if (this.#goOn) this.#goOn()
    else void this.#takeTurn(verb, rest)
    this.#note({ type: 'typed', line })
  }

  /** Nothing means that the client is cut off without an answer. */
  call(method, params, client) {
    const fault = this.#faults.find((entry) => entry.endsWith(` ${method.split('.')[1]}`))
    if (fault) this.#faults.splice(this.#faults.indexOf(fault), 1)
    if (fault?.startsWith('refuse')) throw new Error('stale_generation')
    if (fault?.startsWith('swallow')) return undefined
    const result = this.#answer(method, params, client)
    return fault ? undefined : result
  }

  #answer(method, { text, path, execution_generation, submission_id }, client) {
    switch (method) {
      case 'session.resume':
        this.#clients.add(client)
        return {
          replay_epoch: this.#epoch,
          last_sequence: this.#seq,
          running: this.#isRunning,
          execution_generation: this.#generation,
          prompts: this.#prompts,
        }
      case 'session.steer':
        if (!this.#isRunning || execution_generation !== this.#generation) throw new Error('stale_generation')
        this.#note({ type: 'heard', how: 'steer', text, images: [] })
        return { status: 'queued' }
      case 'image.attach':
        this.#images.push(path)
        return {}
      case 'prompt.submit':
        if (this.#submissions.has(submission_id)) return {}
        this.#submissions.add(submission_id)
        this.#note({ type: 'heard', how: 'submit', text, images: this.#images.splice(0) })
        if (!this.#isRunning) void this.#takeTurn()
        return {}
      default:
        throw new Error('not_found')
    }
  }

  async #takeTurn(verb, rest) {
    this.#isRunning = true
    this.#generation++
    this.#emit('message.start')
    if (verb === 'run') this.#note({ type: 'ran', command: rest, ...(await runProgram({ command: rest })) })
    if (verb === 'wait') await this.#untilTyped()
    if (verb === 'ask') await this.#prompt('approval', { command: rest })
    if (verb === 'clarify') await this.#prompt('clarify', { question: rest })
    this.#isRunning = false
    this.#emit('message.complete', { outcome: verb === 'fail' ? 'failed' : 'completed' })
  }

  async #prompt(kind, fields) {
    this.#prompts = [{ kind, ...fields }]
    this.#emit(`${kind}.request`, fields)
    await this.#untilTyped()
    this.#prompts = []
    this.#emit(`${kind}.settled`)
  }

  async #untilTyped() {
    await new Promise((resolve) => (this.#goOn = resolve))
    this.#goOn = undefined
  }

  #emit(type, payload = {}) {
    const order = { replay_epoch: this.#epoch, seq: ++this.#seq, execution_generation: this.#generation }
    const params = { type, session_id: this.id, payload, ...order }
    for (const client of this.#clients) client.send(JSON.stringify({ jsonrpc: '2.0', method: 'event', params }))
  }

  #note(entry) {
    note(process.env.HERMES_STAND_IN_LOG, { ...entry, sessionId: this.id })
  }
}
