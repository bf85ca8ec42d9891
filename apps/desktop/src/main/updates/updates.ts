import { rm } from 'node:fs/promises'
import {
  AUTO_RESTART_TICK_MS,
  autoRestartDue,
  type Build,
  canCheckNow,
  canRestart,
  checkDue,
  feedUrl,
  initialState,
  isReady,
  onChannel,
  type QuietReport,
  reduce,
  TICK_MS,
  type UpdateEvent,
  type UpdateFailure,
  type UpdatePhase,
  type UpdateState,
} from '../../shared/updateSpec'
import { log } from '../log/log'
import type { Downloader, DownloadListener, OfferedUpdate, Updater } from '../shell/updater'
import { sha512OfFile, type UpdateKeys, verifyDownloadedUpdate } from './signature'
import { errorCode, isOffline, UpdateRefusedError, wrongChannel } from './updateErrors'

type Stage = 'setup' | 'check' | 'download' | 'prepare' | 'install' | UpdateFailure | 'other'

const STAGES: Partial<Record<UpdatePhase, Stage>> = {
  checking: 'check',
  downloading: 'download',
  preparing: 'prepare',
  ready: 'install',
}

export interface UpdatesOptions {
  build: Omit<Build, 'canUpdate'>
  updater: Updater | undefined
  site: string | undefined
  keys: UpdateKeys
  quiet(): Promise<QuietReport>
  onState(state: UpdateState): void
  onAppImageMoved(path: string): void
  reportError(error: unknown, tags: Record<string, string>): void
}

/** Finds, checks and installs new versions. No failure stops the app: it ends the attempt and shows in the state. */
export class Updates {
  private state: UpdateState
  private downloader: Downloader | undefined
  /** Numbers the attempts: a check starts one and a failure ends it, so that its late results change nothing. */
  private generation = 0
  private pending: OfferedUpdate | undefined
  private offChannel: { generation: number; version: string } | undefined
  private staging = -1
  private isAskingQuiet = false
  private readonly reported = new Set<string>()

  constructor(private readonly options: UpdatesOptions) {
    const { build, updater, site, keys } = options
    this.state = initialState({ ...build, canUpdate: Boolean(updater && site && keys.size > 0) })
  }

  current(): UpdateState {
    return { ...this.state }
  }

  async start(): Promise<void> {
    if (this.state.off) return log.info('updates', 'off', { why: this.state.off })
    try {
      this.downloader = await this.options.updater?.open(this.listener())
    } catch (error) {
      return this.report(error, 'setup')
    }
    const tick = () => checkDue(this.state, Date.now()) && this.check()
    setInterval(tick, TICK_MS).unref()
    setInterval(() => this.restartIfQuiet(), AUTO_RESTART_TICK_MS).unref()
    await tick()
  }

  /** Answers once the feed has; a download goes on by itself. */
  async check(): Promise<UpdateState> {
    const { downloader } = this
    if (!downloader || !canCheckNow(this.state)) return this.current()
    const attempt = ++this.generation
    this.pending = undefined
    this.apply({ type: 'check', at: Date.now() })
    try {
      const offered = await downloader.check()
      if (attempt !== this.generation) return this.current()
      if (this.offChannel?.generation === attempt) throw wrongChannel(this.offChannel.version, this.state.channel)
      if (offered) this.startDownload(downloader, offered)
      else this.apply({ type: 'not-available' })
    } catch (error) {
      this.end(attempt, error, 'check')
    }
    return this.current()
  }

  /** Whoever `clicked` has been told that their call ends. */
  restart(clicked: boolean): boolean {
    const { downloader } = this
    const mayRestart = clicked ? isReady : canRestart
    if (!downloader || !mayRestart(this.state)) return false
    // The window gets its answer first.
    setImmediate(() => {
      try {
        if (mayRestart(this.state)) downloader.quitAndInstall()
      } catch (error) {
        this.end(this.generation, error, 'install')
      }
    })
    return true
  }

  async restartIfQuiet(): Promise<boolean> {
    if (this.isAskingQuiet || !canRestart(this.state)) return false
    this.isAskingQuiet = true
    try {
      const quiet = await this.options.quiet()
      if (!autoRestartDue(this.state, quiet)) return false
      log.info('updates', 'restarting on its own', { version: this.state.next, idle: quiet.idle })
      return this.restart(false)
    } catch (error) {
      this.report(error, 'install')
      return false
    } finally {
      this.isAskingQuiet = false
    }
  }

  setInCall(inCall: boolean): void {
    if (inCall !== this.state.inCall) this.apply({ type: 'call', inCall })
  }

  private listener(): DownloadListener {
    return {
      accepts: (version) => {
        const isOurs = onChannel(this.state, version)
        if (!isOurs) this.offChannel = { generation: this.generation, version }
        return isOurs
      },
      onProgress: (percent) => this.apply({ type: 'progress', percent }),
      onDownloaded: (version, path) => {
        const attempt = this.generation
        this.prepare(attempt, version, path).catch((error) => this.end(attempt, error, 'prepare'))
      },
      onStaged: () => this.staging === this.generation && this.apply({ type: 'prepared' }),
      onAppImageMoved: this.options.onAppImageMoved,
      onError: (error) => {
        const { phase } = this.state
        this.report(error, STAGES[phase] ?? 'other')
        // A check or a download fails by its own promise.
        if (phase === 'preparing' || phase === 'ready') this.fail()
      },
    }
  }

  private startDownload(downloader: Downloader, offered: OfferedUpdate): void {
    const attempt = this.generation
    if (!onChannel(this.state, offered.version)) throw wrongChannel(offered.version, this.state.channel)
    this.pending = offered
    this.apply({ type: 'available', version: offered.version })
    downloader.download().catch((error) => this.end(attempt, error, 'download'))
  }

  private async prepare(attempt: number, version: string, path: string): Promise<void> {
    const { downloader, pending } = this
    const { channel } = this.state
    this.apply({ type: 'downloaded', version })
    if (!downloader || pending?.version !== version) {
      throw new UpdateRefusedError('mismatch', version, "it isn't the version the check found")
    }
    if (!channel || !onChannel(this.state, version)) throw wrongChannel(version, channel)

    const { site = '', keys, build } = this.options
    const from = { channel, feed: feedUrl(site, channel), platform: build.platform, keys }
    const fetchText = (address: string) => this.fetchSignature(address)
    const { sha512, reason } = await verifyDownloadedUpdate({ ...pending, ...from, path, fetchText })
    if (attempt !== this.generation) return
    if (reason) {
      await rm(path, { force: true }).catch(() => {})
      throw new UpdateRefusedError('signature', version, reason)
    }
    if (!downloader.stage && downloader.installerPath() !== path) {
      throw new UpdateRefusedError('mismatch', version, 'electron-updater would install another file')
    }
    const isUnchanged = (await sha512OfFile(path)) === sha512
    if (attempt !== this.generation) return
    if (!isUnchanged) throw new UpdateRefusedError('signature', version, 'the file changed after its check')

    if (downloader.stage) {
      this.staging = attempt
      return downloader.stage()
    }
    downloader.installOnQuit()
    this.apply({ type: 'prepared' })
  }

  private async fetchSignature(address: string): Promise<string | null> {
    const response = await this.options.updater?.fetch(address)
    if (!response || response.status === 404) return null
    if (!response.ok) throw Object.assign(new Error('Signature download failed'), { statusCode: response.status })
    return response.text()
  }

  private end(attempt: number, error: unknown, stage: Stage): void {
    if (attempt !== this.generation) return
    const kind = error instanceof UpdateRefusedError ? error.kind : undefined
    const refusal = kind === 'mismatch' ? undefined : kind
    if (error instanceof UpdateRefusedError) console.warn(`Varlo Roda: ${error.message}.`)
    this.report(error, refusal ?? stage)
    this.fail(errorCode(error) === 'ERR_UPDATER_INVALID_SIGNATURE' ? 'signature' : refusal)
  }

  private fail(reason?: UpdateFailure): void {
    this.generation++
    this.pending = undefined
    this.downloader?.cancelInstall()
    this.apply({ type: 'failed', reason })
  }

  private apply(event: UpdateEvent): void {
    const before = this.state.phase
    this.state = reduce(this.state, event)
    const { phase, next, failure } = this.state
    if (phase !== before) log.info('updates', phase, { version: next, why: failure })
    this.options.onState(this.current())
  }

  private report(error: unknown, stage: Stage): void {
    const code = errorCode(error)
    log.warn('updates', 'failed', { stage, code })
    if (isOffline(code) || this.reported.has(`${stage}:${code}`)) return
    this.reported.add(`${stage}:${code}`)
    const update_channel = this.state.channel ?? 'none'
    this.options.reportError(error, { area: 'updates', update_stage: stage, update_code: code, update_channel })
  }
}
