import { LONGEST_TIMER_MS } from '@varlo/protocol/longestTimer'
import { messageOf } from '@varlo/protocol/messageOf'
import type { BridgeEvents, T3Status } from '../threadTypes'
import type { T3Settings } from './options'
import { readConfig, readProjection, type T3Projection, type T3Provider, type T3Thread } from './records'
import { isT3Error, T3Error, type T3Session } from './t3client'
import { T3Rpc } from './t3rpc'

// A day before the app begins to warn people of the end.
const T3_RENEW_MS = 8 * 24 * 60 * 60 * 1000

interface Listener {
  /** The environment is known, and nothing of it has been read yet. */
  onConfig(): void
  onOpen(): void
  onShell(value: unknown): void
  onLost(): void
}

/** Stays connected to T3 Code through losses, refusals and the session's end, and says how the pairing stands. */
export class T3Connection {
  rpc: T3Rpc | undefined
  config = readConfig({})
  /** This connection's first full snapshot has arrived. */
  synced = false
  closed = false
  lastError = "T3 Code isn't connected yet."
  /** While T3 Code refuses the session: when it was last tried. */
  refusedSince: number | undefined
  private statusKey = ''
  private retry: NodeJS.Timeout | undefined
  private renew: NodeJS.Timeout | undefined
  private readonly waiting = new Set<() => void>()

  constructor(
    public session: T3Session,
    private readonly settings: T3Settings,
    private readonly events: Pick<BridgeEvents, 't3Status' | 'redact'>,
    private readonly listener: Listener,
  ) {}

  get environmentId(): string | undefined {
    return this.config.environment.environmentId
  }

  async connect(): Promise<void> {
    let rpc: T3Rpc | undefined
    try {
      rpc = await T3Rpc.connect(this.session, { filter: this.events.redact })
      if (!this.closed) this.config = readConfig(await rpc.request('server.getConfig', {}))
    } catch (error) {
      rpc?.close()
      if (!this.closed && !isT3Error(error, 't3_auth')) this.setStatus({ state: 'unreachable' })
      return this.lost(error)
    }
    if (this.closed) rpc.close()
    else this.open(rpc)
  }

  /** Callers look afterwards whether it came. */
  ready(waitMs = this.settings.readyMs): Promise<void> {
    if (this.synced || this.closed) return Promise.resolve()
    return new Promise((resolve) => {
      const release = () => {
        clearTimeout(timer)
        this.waiting.delete(release)
        resolve()
      }
      const timer = setTimeout(() => {
        // The room tries what it couldn't begin here once T3 Code is back, so it must hear that it was away.
        if (this.refusedSince === undefined) this.setStatus({ state: 'unreachable' })
        release()
      }, waitMs).unref()
      this.waiting.add(release)
    })
  }

  /** Only now can it be used: told any sooner, the room would try a start again and again that waits for this in vain. */
  settle(): void {
    this.synced = true
    this.tellConnected()
    for (const release of this.waiting) release()
  }

  require(): T3Rpc {
    if (!this.rpc) throw this.unavailable()
    return this.rpc
  }

  unavailable(): T3Error {
    return new T3Error('t3_unavailable', this.lastError)
  }

  async dispatch(
    command: { type: string; commandId: string; threadId: string; [field: string]: unknown },
    rpc = this.rpc,
  ) {
    await (rpc ?? this.require()).request('orchestration.dispatchCommand', command)
  }

  async projection(threadId: string): Promise<T3Projection> {
    return readProjection(await this.require().request('orchestration.getThreadProjection', { threadId }))
  }

  providerOf(thread: T3Thread | undefined): T3Provider | undefined {
    return thread && this.config.providers.find(({ instanceId }) => instanceId === thread.providerInstanceId)
  }

  close(): void {
    this.closed = true
    clearTimeout(this.retry)
    clearTimeout(this.renew)
    this.rpc?.close()
    for (const release of this.waiting) release()
  }

  private open(rpc: T3Rpc): void {
    this.listener.onConfig()
    this.rpc = rpc
    this.refusedSince = undefined
    this.renewWhenDue(rpc)
    rpc.onClose((error) => this.lost(error))
    const { shellThreadFamilies, shellOlderSettled } = this.config
    const omitted = shellThreadFamilies
      ? { omitIdleSubagents: true, omitOlderSettled: shellOlderSettled ? true : undefined }
      : {}
    const end = () => rpc.close()
    rpc.stream('orchestration.subscribeShell', omitted, this.listener.onShell).then(end, end)
    this.listener.onOpen()
  }

  private lost(error: unknown): void {
    this.lastError = messageOf(error)
    this.rpc = undefined
    this.synced = false
    if (this.closed) return
    this.listener.onLost()
    if (isT3Error(error, 't3_auth')) {
      this.refusedSince ??= this.settings.now()
      void this.repair()
    } else {
      this.refusedSince = undefined
      this.retry = later(this.settings.retryMs, () => this.connect())
    }
  }

  private async repair(): Promise<void> {
    const session = await this.settings.pairBySelf()
    if (this.closed) return
    if (session && session.token !== this.session.token) {
      this.session = session
      return this.connect()
    }
    const hasExpired = this.settings.now() >= (this.session.expiresAt ?? Infinity)
    this.setStatus({ state: 'needs_pairing', reason: hasExpired ? 'expired' : 'refused' })
    this.retry = later(this.settings.sessionPollMs, () => this.awaitPairing())
  }

  private async awaitPairing(): Promise<void> {
    const { loadSession, now, refusedRetryMs, sessionPollMs } = this.settings
    const saved = await loadSession?.().catch(() => undefined)
    if (this.closed) return
    const isNew = saved?.token && (saved.token !== this.session.token || saved.url !== this.session.url)
    if (isNew) this.session = saved
    if (isNew || now() - (this.refusedSince ?? 0) >= refusedRetryMs) {
      this.refusedSince = now()
      return this.connect()
    }
    this.retry = later(sessionPollMs, () => this.awaitPairing())
  }

  private tellConnected(): void {
    this.setStatus({ state: 'connected', environmentId: this.environmentId })
  }

  private renewWhenDue(rpc: T3Rpc): void {
    clearTimeout(this.renew)
    if (this.session.expiresAt === undefined || this.rpc !== rpc) return
    const waitMs = this.session.expiresAt - T3_RENEW_MS - this.settings.now()
    if (waitMs > 0) this.renew = later(Math.min(waitMs, LONGEST_TIMER_MS), () => this.renewWhenDue(rpc))
    else void this.renewSession(rpc)
  }

  /** The open socket stays as it is. */
  private async renewSession(rpc: T3Rpc): Promise<void> {
    const session = await this.settings.pairBySelf()
    if (this.rpc !== rpc) return
    if (session && session.token !== this.session.token) {
      this.session = session
      this.tellConnected()
      this.renewWhenDue(rpc)
    } else this.renew = later(this.settings.refusedRetryMs, () => this.renewWhenDue(rpc))
  }

  private setStatus(standing: T3Status): void {
    const status = { ...standing, expiresAt: this.session.expiresAt }
    const key = JSON.stringify(status)
    if (key === this.statusKey) return
    this.statusKey = key
    this.events.t3Status(status)
  }
}

function later(ms: number, work: () => unknown): NodeJS.Timeout {
  return setTimeout(work, ms).unref()
}
