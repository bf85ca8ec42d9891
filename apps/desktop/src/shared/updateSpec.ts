export type Channel = 'latest' | 'test'
export type UpdatePhase = 'off' | 'idle' | 'checking' | 'downloading' | 'preparing' | 'ready' | 'failed'
export type OffReason = 'development' | 'turned-off' | 'unavailable' | 'linux-package' | 'unknown-channel'
export type UpdateFailure = 'signature' | 'channel'
export type IdleState = 'active' | 'idle' | 'locked' | 'unknown'

export interface UpdateState {
  phase: UpdatePhase
  /** The running version. */
  version: string
  channel: Channel | null
  off: OffReason | null
  inCall: boolean
  /** When the last check started. */
  checkedAt?: number
  /** The version being downloaded, checked or ready. */
  next?: string
  percent?: number
  failure?: UpdateFailure
}

export type UpdateEvent =
  | { type: 'call'; inCall: boolean }
  | { type: 'check'; at: number }
  | { type: 'available' | 'downloaded'; version: string }
  | { type: 'progress'; percent: number }
  | { type: 'not-available' | 'prepared' }
  | { type: 'failed'; reason?: UpdateFailure }

export interface Build {
  isDevelopment: boolean
  /** It has a feed, a trusted key, and a shell that can install. */
  canUpdate: boolean
  platform: string
  version: string
  env: Record<string, string | undefined>
}

export interface QuietReport {
  idle: IdleState
  /** How many a quit would end; null when the bridge didn't say. */
  terminals: number | null
}

export interface RestartCost extends Pick<QuietReport, 'terminals'> {
  call: { name: string; direct: boolean } | null
}

export interface LoginItemState {
  supported: boolean
  on: boolean
  /** macOS waits for the person to allow it. */
  needsApproval: boolean
}

// Much shorter than the time between checks, so that a computer that wakes from sleep checks soon after.
export const TICK_MS = 600_000
const CHECK_EVERY_MS = 14_400_000
export const AUTO_RESTART_IDLE_SECONDS = 1800
export const AUTO_RESTART_TICK_MS = 60_000

export function channelOf(version: string): Channel | null {
  const match = /^\d+\.\d+\.\d+(-test(?:\.[0-9A-Za-z-]+)*)?(?:\+[0-9A-Za-z.-]+)?$/.exec(version)
  if (!match) return null
  return match[1] ? 'test' : 'latest'
}

export function onChannel({ channel }: UpdateState, version: string): boolean {
  return channel !== null && channel === channelOf(version)
}

export function feedUrl(site: string, channel: Channel): string {
  return `${site}/updates/${channel}`
}

export function initialState(build: Build): UpdateState {
  const off = updatesOff(build)
  return { phase: off ? 'off' : 'idle', version: build.version, channel: channelOf(build.version), off, inCall: false }
}

function updatesOff({ isDevelopment, canUpdate, platform, version, env }: Build): OffReason | null {
  if (isDevelopment) return 'development'
  if (env.VARLO_NO_UPDATES === '1') return 'turned-off'
  if (!canUpdate) return 'unavailable'
  if (platform === 'linux' && !env.APPIMAGE) return 'linux-package'
  return channelOf(version) ? null : 'unknown-channel'
}

export function reduce(state: UpdateState, event: UpdateEvent): UpdateState {
  if (event.type === 'call') return { ...state, inCall: event.inCall }
  if (state.phase === 'off') return state
  switch (event.type) {
    case 'check':
      return { ...without(state, 'failure'), phase: 'checking', checkedAt: event.at }
    case 'available':
      return { ...state, phase: 'downloading', next: event.version, percent: 0 }
    case 'progress':
      if (state.phase !== 'downloading') return state
      return { ...state, percent: Math.min(100, Math.max(0, Math.round(event.percent))) }
    case 'not-available':
      return { ...without(state, 'next', 'percent'), phase: 'idle' }
    case 'downloaded':
      return { ...without(state, 'percent'), phase: 'preparing', next: event.version }
    case 'prepared':
      return state.phase === 'preparing' ? { ...state, phase: 'ready' } : state
    case 'failed': {
      const failure = event.reason && { failure: event.reason }
      return { ...without(state, 'next', 'percent', 'failure'), phase: 'failed', ...failure }
    }
  }
}

function without(state: UpdateState, ...fields: ('next' | 'percent' | 'failure')[]): UpdateState {
  const left = { ...state }
  for (const field of fields) delete left[field]
  return left
}

export function checkDue(state: UpdateState, now: number): boolean {
  return canCheckNow(state) && (state.checkedAt === undefined || now - state.checkedAt >= CHECK_EVERY_MS)
}

/** Not while a file is ready either: it is never replaced as it waits to install. */
export function canCheckNow({ phase }: UpdateState): boolean {
  return phase === 'idle' || phase === 'failed'
}

export function isReady({ phase }: UpdateState): boolean {
  return phase === 'ready'
}

export function canRestart(state: UpdateState): boolean {
  return isReady(state) && !state.inCall
}

export function autoRestartDue(state: UpdateState, { idle, terminals }: QuietReport): boolean {
  return canRestart(state) && (idle === 'idle' || idle === 'locked') && terminals === 0
}

/** A line for each thing that a restart would end. */
export function restartWarnings({ call, terminals }: RestartCost): string[] {
  const lines = []
  if (call?.name) lines.push(`This ends your call ${call.direct ? 'with' : 'in'} ${call.name}.`)
  else if (call) lines.push('This ends your call.')
  if (terminals === null) lines.push('Terminals on this computer may stop.')
  else if (terminals > 0) lines.push(terminals === 1 ? '1 terminal stops.' : `${terminals} terminals stop.`)
  return lines
}
