import { randomUUID } from 'node:crypto'
import { isRecord } from '@varlo/protocol/isRecord'
import type { PostHog } from 'posthog-node'
import {
  type AnalyticsIdentity,
  type AnalyticsState,
  type EventName,
  type EventProperties,
  isId,
  scrubEvent,
} from '../../shared/analyticsSpec'
import { readJson, saveJson } from '../dataFiles'

const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i
const SEND_WAIT_MS = 10_000
const SHUTDOWN_WAIT_MS = 2000

/** Keeps the person's "Share usage data" choice, and sends the main process's own events by it. */
export class MainAnalytics {
  private loaded: AnalyticsState | undefined
  private identity: AnalyticsIdentity | null = null
  private client: Promise<PostHog> | undefined

  constructor(private readonly options: { key: string; host: string; file: string }) {}

  /** The first call reads the file, or makes it. */
  state(): AnalyticsState {
    this.loaded ??= loadConsent(this.options.file)
    return { ...this.loaded }
  }

  setEnabled(enabled: boolean): void {
    this.change({ enabled })
  }

  /** The window moves to a new anonymous id when the person changes: the old one has become a member's. */
  identify(identity: AnalyticsIdentity | null, deviceId?: string): void {
    this.identity = identity
    if (deviceId && UUID.test(deviceId) && deviceId !== this.state().deviceId) this.change({ deviceId })
  }

  /** Sends at once, once. It never fails. */
  async capture<Name extends EventName>(name: Name, properties: EventProperties<Name>): Promise<void> {
    const { enabled, deviceId } = this.state()
    const distinctId = this.identity?.memberId ?? deviceId
    const event = scrubEvent({ event: name, properties: { ...properties, team_id: this.identity?.teamId } })
    if (!enabled || !this.options.key || !event) return
    try {
      this.client ??= this.makeClient()
      const client = await this.client
      if (this.state().enabled) await client.captureImmediate({ ...event, distinctId })
    } catch {
      // The event is lost, which is no concern of whoever recorded it.
    }
  }

  async shutdown(): Promise<void> {
    await this.client?.then((client) => client.shutdown(SHUTDOWN_WAIT_MS)).catch(() => {})
  }

  private change(changes: Partial<AnalyticsState>): void {
    this.loaded = { ...this.state(), ...changes }
    saveConsent(this.options.file, this.loaded)
  }

  private async makeClient(): Promise<PostHog> {
    const { key, host } = this.options
    const { PostHog } = await import('posthog-node')
    return new PostHog(key, {
      host,
      isServer: false,
      disableGeoip: true,
      requestTimeout: SEND_WAIT_MS,
      fetchRetryCount: 0,
    })
  }
}

export function parseIdentity(value: unknown): AnalyticsIdentity | null {
  const { memberId, teamId } = isRecord(value) ? value : {}
  return isId(memberId) && isId(teamId) ? { memberId, teamId } : null
}

function loadConsent(file: string): AnalyticsState {
  const stored = readJson(file)
  const { enabled, deviceId } = isRecord(stored) ? stored : {}
  if (typeof enabled === 'boolean' && typeof deviceId === 'string' && deviceId) return { enabled, deviceId }
  // Sharing is on unless somebody turned it off, and a damaged file doesn't tell.
  const fresh = { enabled: stored === undefined || enabled === true, deviceId: randomUUID() }
  saveConsent(file, fresh)
  return fresh
}

function saveConsent(file: string, { enabled, deviceId }: AnalyticsState): void {
  try {
    saveJson(file, { enabled, deviceId })
  } catch (error) {
    console.warn("Varlo Roda: couldn't save the usage data setting.", error)
  }
}
