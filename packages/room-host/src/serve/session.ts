import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { isFleeting } from '../engine/fleeting'
import { type Delivery, Watcher } from '../engine/watcher'
import { asFunctionError, type Call, NOBODY } from '../functions/call'
import type { Room } from '../room'
import type { SignedIn } from '../signIn'
import { SessionAnswers } from '../store/answers'
import { MAX_UNSIGNED_BYTES } from './http'
import * as messages from './messages'

const PING_AFTER_MS = 15_000
// A client that has given up on its token waits for the close; one that hasn't needs a moment to close first.
const CLOSE_AFTER_REFUSAL_MS = 400
const MAX_UNSENT_BYTES = 4 * 1024 * 1024
const MAX_TIMESTAMP = 2n ** 62n
const SIGNED_OUT: SignedIn = { identity: NOBODY, expiresAt: Infinity }

type MessageOf<Type> = Extract<messages.ClientMessage, { type: Type }>

/** One WebSocket client of the sync protocol. */
export class Session {
  private readonly watcher: Watcher
  private readonly pingTimer = setTimeout(() => this.ping(), PING_AFTER_MS)
  private answers: SessionAnswers | undefined
  private signedIn = SIGNED_OUT
  private sent: messages.Version = { querySet: 0, identity: 0, ts: 0n }
  private readonly asked = { querySet: 0, identity: 0 }
  private removed: number[] = []
  private unsentAnswers: string[] = []
  /** Messages that wait while a token is checked. */
  private held: string[] | undefined
  private isPaused = false
  private hasEnded = false

  constructor(
    private readonly room: Room,
    private readonly socket: WebSocket,
    private readonly connection: Duplex,
  ) {
    const refuse = () =>
      this.sendLast({ type: 'FatalError', error: 'These queries answer more than the room can hold.' })
    this.watcher = new Watcher(room.engine, (delivery) => this.sendTransition(delivery), refuse)
    socket.on('message', (data) => this.receive(data.toString()))
    this.limitUnsigned()
    socket.on('error', () => socket.terminate())
    socket.on('close', () => this.end())
  }

  // Anything on this computer can connect, and could have many large messages held in memory at once.
  private limitUnsigned(): void {
    let unread = 0
    this.socket.on('message', () => {
      unread = 0
    })
    this.connection.on('data', (bytes: Buffer) => {
      unread += bytes.length
      const isUnsigned = this.signedIn === SIGNED_OUT && !this.held
      if (isUnsigned && unread > MAX_UNSIGNED_BYTES) this.socket.terminate()
    })
  }

  private receive(text: string): void {
    if (this.held) this.held.push(text)
    if (this.held || this.hasEnded) return
    try {
      const message = messages.readMessage(text)
      if (message.type === 'Authenticate' || !this.endIfExpired()) this.handle(message)
    } catch {
      this.sendLast({ type: 'FatalError', error: 'The room could not follow this message.' })
    }
  }

  private handle(message: messages.ClientMessage): void {
    if (message.type === 'Connect') this.connect(message)
    else if (message.type === 'Authenticate') this.authenticate(message)
    else if (message.type === 'ModifyQuerySet') this.modifyQuerySet(message)
    else if (message.type !== 'Event') void this.call(message)
  }

  private connect({ sessionId, observedTimestamp }: MessageOf<'Connect'>): void {
    const { engine } = this.room
    this.answers = new SessionAnswers(engine.store.sqlite, sessionId)
    // For a client time never falls, even when this computer's clock was set back.
    if (observedTimestamp > engine.timestamp && observedTimestamp < MAX_TIMESTAMP) engine.timestamp = observedTimestamp
  }

  private authenticate({ baseVersion, token }: MessageOf<'Authenticate'>): void {
    if (baseVersion !== this.asked.identity) throw new Error('The identity version is out of step.')
    const held: string[] = []
    this.held = held
    void Promise.resolve(token === undefined ? SIGNED_OUT : this.room.signIn.verify(token)).then((signedIn) => {
      this.held = undefined
      if (!signedIn) return this.refuseToken('This session is not valid.', baseVersion, true)
      this.signedIn = signedIn
      this.asked.identity++
      this.watcher.setIdentity(signedIn.identity)
      this.watcher.awaitUpdate()
      for (const text of held) this.receive(text)
    })
  }

  private modifyQuerySet({ baseVersion, newVersion, changes }: MessageOf<'ModifyQuerySet'>): void {
    if (baseVersion !== this.asked.querySet) throw new Error('The query set version is out of step.')
    this.asked.querySet = newVersion
    for (const { queryId, added } of changes) {
      if (added) this.watcher.add(queryId, added)
      else {
        this.watcher.remove(queryId)
        this.removed.push(queryId)
      }
    }
    this.watcher.awaitUpdate()
  }

  private async call(request: messages.FunctionRequest): Promise<void> {
    const call = { name: request.name, args: request.args, identity: this.signedIn.identity }
    const isMutation = request.type === 'Mutation'
    try {
      const result = await (isMutation ? this.mutateOnce(request.requestId, call) : this.room.call('action', call))
      const answer = messages.success(request, result, this.room.engine.timestamp)
      if (!isMutation) return this.send(answer)
      // The mutation's promise resolves only with a transition that reaches its timestamp, so the two leave in one write.
      this.unsentAnswers.push(answer)
      this.watcher.awaitUpdate()
    } catch (error) {
      this.room.logFailure(call.name, error)
      this.send(messages.failure(request, asFunctionError(error)))
    }
  }

  private mutateOnce(requestId: number, call: Call): Promise<string> {
    const { answers } = this
    const { engine } = this.room
    if (!answers) throw new Error('A session begins with Connect.')
    return engine.write(async (transaction) => {
      const earlier = answers.find(requestId)
      if (earlier !== undefined) return earlier
      const result = await engine.runner.run(transaction, 'mutation', call)
      answers.save(requestId, result, transaction.now)
      return result
    }, isFleeting(call))
  }

  private sendTransition({ updates, isAwaited, timestamp: ts }: Delivery): void {
    for (const answer of this.unsentAnswers.splice(0)) this.send(answer)
    if ((updates.length === 0 && !isAwaited) || this.endIfExpired()) return
    for (const { name, result } of updates) if (typeof result !== 'string') this.room.logFailure(name, result)
    const version = { ...this.asked, ts }
    this.send(messages.transition(this.sent, version, this.removed, updates))
    this.sent = version
    this.removed = []
  }

  private ping(): void {
    if (!this.endIfExpired()) this.send('{"type":"Ping"}')
  }

  private endIfExpired(): boolean {
    const hasExpired = this.signedIn.expiresAt <= this.room.options.clock.now()
    if (hasExpired) this.refuseToken('This session has expired.', this.asked.identity - 1, false)
    return hasExpired
  }

  private refuseToken(error: string, baseVersion: number, authUpdateAttempted: boolean): void {
    this.sendLast({ type: 'AuthError', error, baseVersion, authUpdateAttempted })
  }

  private sendLast(message: object): void {
    this.send(JSON.stringify(message))
    this.end()
    setTimeout(() => this.socket.close(), CLOSE_AFTER_REFUSAL_MS)
  }

  private send(text: string): void {
    if (this.hasEnded) return
    // The answers of one commit leave in one write.
    if (!this.connection.writableCorked) {
      this.connection.cork()
      process.nextTick(() => this.connection.uncork())
    }
    this.socket.send(text, () => this.pauseWhileBehind())
    this.pauseWhileBehind()
    this.pingTimer.refresh()
  }

  private pauseWhileBehind(): void {
    const isBehind = this.socket.bufferedAmount > MAX_UNSENT_BYTES
    if (isBehind !== this.isPaused) this.watcher.setPaused(isBehind)
    this.isPaused = isBehind
  }

  private end(): void {
    this.hasEnded = true
    clearTimeout(this.pingTimer)
    this.watcher.close()
  }
}
