// All that usage data may say. Both processes run `scrubEvent` last; what isn't named here never leaves.
import { isRecord } from '@varlo/protocol/isRecord'

export interface AnalyticsState {
  enabled: boolean
  /** This install's anonymous id. */
  deviceId: string
}

export interface AnalyticsIdentity {
  memberId: string
  teamId: string
}

type Fields = Record<string, unknown>

export interface UsageEvent {
  event: string
  properties?: Fields
  $set?: unknown
  $set_once?: unknown
}

type PropertyRule = 'boolean' | 'count' | 'version' | readonly string[]

const HARNESSES = [
  'claude-code',
  'codex',
  'grok-build',
  'opencode',
  'cursor',
  'hermes-agent',
  'shell',
  't3code',
  'space',
  'a2a',
] as const
const RUN_KINDS = ['terminal', 'thread', 'space', 'a2a', 'cloud'] as const
const PLATFORMS = ['darwin', 'win32', 'linux'] as const
const PROCESSORS = ['arm64', 'x64'] as const

const EVENTS = {
  app_launched: { app_version: 'version', platform: [...PLATFORMS, 'other'], arch: [...PROCESSORS, 'other'] },
  signed_in: {},
  signed_out: {},
  team_created: {},
  team_joined: {},
  team_opened: { team_count: 'count' },
  pairing_code_created: { belongs_to: ['person', 'team'] },
  machine_linked: { method: ['this_computer'], result: ['ok', 'failed'] },
  cloud_machine_created: {},
  run_started: {
    harness: [...HARNESSES, 'other'],
    kind: RUN_KINDS,
    access: ['watch', 'suggest', 'drive', 'open', 'none'],
    has_profile: 'boolean',
  },
  call_joined: {},
  shared_browser_started: {},
  shared_browser_opened: {},
  space_opened: {},
  terminal_opened: {},
  file_opened: { file_kind: ['doc', 'html', 'pdf', 'image', 'canvas'] },
  approval_answered: { answer: ['allow', 'deny'], from: ['inbox', 'inbox_keyboard', 'task', 'notification'] },
  inbox_opened: {},
  inbox_view_changed: { view: ['mine', 'team'] },
} as const satisfies Record<string, Record<string, PropertyRule>>

export type EventName = keyof typeof EVENTS

export type EventProperties<Name extends EventName> = {
  [Property in keyof (typeof EVENTS)[Name]]: ValueOf<(typeof EVENTS)[Name][Property]>
}

type ValueOf<Rule> = Rule extends readonly (infer Word)[]
  ? Word
  : { boolean: boolean; count: number; version: string }[Rule & ('boolean' | 'count' | 'version')]

const VERSION = /^\d+\.\d+\.\d+(?:-[a-z0-9.]+)?$/i
const ID = /^[a-z0-9]{8,64}$/

const PERSON = ['$os', '$os_version', '$browser', '$browser_version', '$device_type']
const PERSON_ONCE = PERSON.map((name) => `$initial_${name.slice(1)}`)

/** The library's own properties that carry no content. */
const SYSTEM = [
  ...PERSON,
  ...['token', 'distinct_id', '$lib', '$lib_version', '$browser_language', '$browser_language_prefix', '$device_id'],
  ...['$screen_height', '$screen_width', '$viewport_height', '$viewport_width', '$timezone', '$timezone_offset'],
  ...['$session_id', '$window_id', '$insert_id', '$time', '$is_identified', '$process_person_profile'],
  ...['$anon_distinct_id', '$configured_session_timeout_ms', '$recording_status', '$active_feature_flags'],
  ...['$sdk_debug_replay_internal_buffer_length', '$sdk_debug_replay_internal_buffer_size'],
  ...['$sdk_debug_current_session_duration', '$sdk_debug_session_start'],
]
const POSTHOG_EVENTS = ['$identify', '$snapshot', '$opt_in']
const NO_GEOIP = { $geoip_disable: true }
const META_FRAME = 4

/** Null when the event must be dropped. */
export function scrubEvent<Event extends UsageEvent>(input: Event): (Event & { properties: Fields }) | null {
  const { event, properties = {} } = input
  const own = eventProperties(event, properties) ?? libraryEventProperties(event, properties)
  if (!own) return null
  return { ...input, ...personFields(input), properties: { ...systemProperties(properties), ...own, ...NO_GEOIP } }
}

export function isId(value: unknown): value is string {
  return typeof value === 'string' && ID.test(value)
}

/** Query and fragment may hold the state of a sign-in. */
export function pageAddress(address: string): string {
  return address.replace(/[?#].*/s, '')
}

export function harnessName(harness: string) {
  return oneOf(HARNESSES, harness)
}

export function runKind(harness: string, via: string, isOnCloudMachine: boolean): (typeof RUN_KINDS)[number] {
  if (harness === 'space') return 'space'
  if (via === 'thread') return 'thread'
  return isOnCloudMachine ? 'cloud' : 'terminal'
}

export function launchProperties(version: string, platform: string, arch: string): EventProperties<'app_launched'> {
  return { app_version: version, platform: oneOf(PLATFORMS, platform), arch: oneOf(PROCESSORS, arch) }
}

function eventProperties(event: string, properties: Fields): Fields | null {
  const rules = Object.entries<Record<string, PropertyRule>>(EVENTS).find(([name]) => name === event)?.[1]
  if (!rules) return null
  return keep(properties, (name, value) => {
    if (name === 'team_id') return isId(value)
    return Object.entries(rules).some(([ruled, rule]) => ruled === name && allowed(rule, value))
  })
}

function allowed(rule: PropertyRule, value: unknown): boolean {
  if (rule === 'boolean') return typeof value === 'boolean'
  if (rule === 'count') return typeof value === 'number' && Number.isInteger(value) && value >= 0
  if (typeof value !== 'string') return false
  return rule === 'version' ? VERSION.test(value) : rule.includes(value)
}

function libraryEventProperties(event: string, properties: Fields): Fields | null {
  if (!POSTHOG_EVENTS.includes(event)) return null
  if (event !== '$snapshot') return {}
  const { $snapshot_data, $snapshot_bytes, $snapshot_source } = properties
  return {
    $snapshot_data: scrubSnapshot($snapshot_data),
    ...(typeof $snapshot_bytes === 'number' && { $snapshot_bytes }),
    ...(typeof $snapshot_source === 'string' && { $snapshot_source }),
  }
}

function scrubSnapshot(frames: unknown): unknown {
  if (!Array.isArray(frames)) return frames
  return frames.map((frame: unknown) => {
    if (!isRecord(frame) || frame.type !== META_FRAME || !isRecord(frame.data)) return frame
    const { href } = frame.data
    return typeof href === 'string' ? { ...frame, data: { ...frame.data, href: pageAddress(href) } } : frame
  })
}

function systemProperties(properties: Fields): Fields {
  return {
    ...keep(properties, (name) => SYSTEM.includes(name) || name.startsWith('$feature/')),
    ...personFields(keep(properties, (_name, value) => isRecord(value))),
  }
}

function personFields(holder: Pick<UsageEvent, '$set' | '$set_once'>): Fields {
  const cut = (value: unknown, names: string[]) => keep(isRecord(value) ? value : {}, (name) => names.includes(name))
  return {
    ...(holder.$set !== undefined && { $set: cut(holder.$set, PERSON) }),
    ...(holder.$set_once !== undefined && { $set_once: cut(holder.$set_once, PERSON_ONCE) }),
  }
}

function keep(fields: Fields, passes: (name: string, value: unknown) => boolean): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([name, value]) => passes(name, value)))
}

function oneOf<Word extends string>(words: readonly Word[], given: string): Word | 'other' {
  return words.find((word) => word === given) ?? 'other'
}
