import { isRecord } from '@varlo/protocol/isRecord'
import type { AnalyticsIdentity } from '../../../shared/analyticsSpec'
import type { Desktop } from '../../../shared/desktopInterface'
import { localStore } from '../preferences/storage'
import { readStoredJson } from '../preferences/storedJson'
import { createStore } from '../react/store'

const IDENTITY_KEY = 'varlo.analytics.identity'
const MAX_EARLY_EVENTS = 50

export interface TrackOptions {
  /** Sends it in a way that survives a reload of the page. */
  beforeReload?: boolean
}

/** The running library. */
export interface UsageLibrary {
  capture(name: string, properties: object, options: TrackOptions): void
  identify(identity: AnalyticsIdentity): void
  /** Starts over as a new anonymous person. */
  reset(anonymousId: string): void
  stopSending(): void
  resumeSending(): void
}

/** Without an id, the library goes on as whoever it was at its last run. It asks `isOn` before all that it sends. */
export type StartLibrary = (anonymousId: string | undefined, isOn: () => boolean) => UsageLibrary

/** The anonymous id that the library was last given, and the member that it last identified. */
interface RememberedIdentity {
  anonymous: string | null
  member: string | null
}

/** Drives the library by the choice that the main process keeps. While that is no, the library isn't even loaded. */
export class AnalyticsClient {
  readonly enabled = createStore(true)
  readonly available: boolean
  private startLibrary: StartLibrary | undefined
  private library: UsageLibrary | undefined
  private isReady = false
  private deviceId = ''
  private identity: AnalyticsIdentity | null = null
  private identified: string | null = null
  private isResetPending = false
  private readonly early: (() => void)[] = []

  constructor(
    private readonly desktop: Desktop,
    private readonly loadLibrary: (() => Promise<StartLibrary>) | undefined,
  ) {
    this.available = Boolean(loadLibrary && desktop.analyticsState)
  }

  async start(): Promise<void> {
    if (this.isReady) return
    const consent = this.available ? await this.desktop.analyticsState?.().catch(() => null) : null
    if (consent) this.enabled.write(consent.enabled)
    if (consent?.enabled) await this.load()
    this.isReady = true
    const early = this.early.splice(0)
    if (!consent) return

    this.deviceId = consent.deviceId
    this.identified = remembered().member
    const isAnotherPerson = this.identity ? this.isAnotherMember(this.identity) : this.isResetPending
    if (isAnotherPerson) {
      this.rotate()
      this.tellMainProcess()
    }
    this.runLibrary()
    for (const send of early) send()
  }

  track(name: string, properties: object = {}, options: TrackOptions = {}): void {
    if (this.isReady) {
      if (this.enabled.read()) this.library?.capture(name, properties, options)
    } else if (this.early.length < MAX_EARLY_EVENTS) this.early.push(() => this.track(name, properties, options))
  }

  identify(identity: AnalyticsIdentity): void {
    if (!this.available) return
    if (this.identity?.memberId === identity.memberId && this.identity.teamId === identity.teamId) return
    if (this.isReady && this.isAnotherMember(identity, this.identity?.memberId)) this.rotate()
    this.identity = identity
    this.tellMainProcess()
    this.identifyToLibrary()
  }

  /** The person has signed out. */
  reset(): void {
    if (!this.available) return
    this.identity = null
    if (this.isReady) this.rotate()
    else this.isResetPending = true
    this.tellMainProcess()
  }

  async setEnabled(enabled: boolean): Promise<void> {
    if (!this.available) return
    this.enabled.write(enabled)
    await this.desktop.setAnalyticsEnabled?.(enabled).catch(() => {})
    if (enabled && this.deviceId) await this.load()
    // The switch may have moved again meanwhile.
    if (!this.enabled.read()) return this.library?.stopSending()
    if (!this.library) return this.runLibrary()
    this.library.resumeSending()
    this.identifyToLibrary()
  }

  private async load(): Promise<void> {
    this.startLibrary ??= await this.loadLibrary?.().catch(() => undefined)
  }

  private runLibrary(): void {
    if (!this.startLibrary || !this.deviceId || !this.enabled.read()) return
    const isKnown = remembered().anonymous === this.deviceId
    this.library = this.startLibrary(isKnown ? undefined : this.deviceId, this.enabled.read)
    remember({ anonymous: this.deviceId })
    this.identifyToLibrary()
  }

  private isAnotherMember({ memberId }: AnalyticsIdentity, openMember?: string): boolean {
    const previous = openMember ?? this.identified
    return previous !== null && previous !== memberId
  }

  /** The service has merged the old anonymous id into a member, so the next person must not use it. */
  private rotate(): void {
    this.deviceId = crypto.randomUUID()
    this.identified = null
    remember({ member: null })
    if (!this.library) return
    this.library.reset(this.deviceId)
    remember({ anonymous: this.deviceId })
    if (!this.enabled.read()) this.library.stopSending()
  }

  private identifyToLibrary(): void {
    if (!this.library || !this.identity) return
    this.identified = this.identity.memberId
    remember({ member: this.identified })
    this.library.identify(this.identity)
  }

  private tellMainProcess(): void {
    this.desktop.analyticsIdentify?.(this.identity, this.deviceId).catch(() => {})
  }
}

function remembered(): RememberedIdentity {
  const stored = readStoredJson(IDENTITY_KEY)
  const { anonymous, member } = isRecord(stored) ? stored : {}
  const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)
  return { anonymous: textOrNull(anonymous), member: textOrNull(member) }
}

function remember(changes: Partial<RememberedIdentity>): void {
  localStore.write(IDENTITY_KEY, JSON.stringify({ ...remembered(), ...changes }))
}
