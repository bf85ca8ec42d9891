/*
 * Rebuilds an error event from lists of permitted names, so that a field nobody listed is dropped.
 * `scrubEvent` sends each top-level field through `scrubField`, which picks a treatment by name
 * and returns `undefined` for what must go; `mapFields` then leaves it out. Free text passes
 * through `redact`, addresses through `scrubUrl`, exception messages through `safeMessage` and
 * paths through the path helpers. The options travel down with each call, and no state is kept
 * between events.
 */
import { fieldsOf } from '../foreignValues'
import { isRecord } from '../isRecord'
import { type Fields, mapFields, onlyFields } from './fields'
import { redact, scrubUrl } from './redact'
import { MESSAGE_REMOVED, safeMessage } from './safeMessage'
import { scrubDebugMeta, scrubFrames } from './scrubPaths'

export type ScrubOptions = {
  /** Absent where the process can't see its environment. */
  envValues?: readonly string[]
  /**
   * Cut out of the paths in frames and debug images; without it they stay as they are.
   */
  home?: string
  /** For a process whose events are scrubbed once more, by one that knows the environment. */
  messagesLater?: boolean
}

/**
 * Apart from names that have their own case in `scrubField`, these values are sent unchanged,
 * nested content included. Add a name only if its value can't hold content or personal data.
 */
const EVENT_KEEP = [
  ...['event_id', 'timestamp', 'start_timestamp', 'level', 'platform', 'logger', 'release', 'dist', 'environment'],
  ...['sdk', 'type', 'fingerprint', 'transaction', 'modules', 'debug_meta', 'sdkProcessingMetadata'],
]
/**
 * A context of another kind is dropped whole, such as an application's own `state`.
 */
const CONTEXT_KEEP = ['os', 'runtime', 'app', 'browser', 'device', 'gpu', 'trace', 'electron', 'chrome', 'node']
const CONTEXT_DROP_KEYS = ['hostname', 'computer_name', 'device_name', 'user', 'username']
const TRACE_KEEP = ['trace_id', 'span_id', 'parent_span_id']
/**
 * `data` is left out on purpose of this list's rule: it can carry arbitrary values.
 */
const MECHANISM_KEEP = ['type', 'handled', 'synthetic', 'exception_id', 'parent_id', 'source', 'is_exception_group']
const BREADCRUMB_CATEGORIES = [
  ...['varlo', 'electron', 'navigation', 'fetch', 'xhr', 'http', 'net', 'child-process'],
  ...['sentry.event', 'sentry.transaction'],
]
const BREADCRUMB_URLS = ['url', 'from', 'to']
const BREADCRUMB_DATA_KEEP = [...BREADCRUMB_URLS, 'method', 'status_code', 'reason', 'exitCode']
/**
 * Anchored at both ends with bounded names, so a message that merely contains such a sentence
 * doesn't match.
 */
const SDK_MESSAGE = /^'[\w -]{1,40}' process exited with '[\w-]{1,40}'$/

/** A new event that holds only what is named here. */
export function scrubEvent(event: object, options: ScrubOptions = {}): Fields {
  const scrubbed = mapFields(fieldsOf(event), (value, name) => scrubField(name, value, options))
  const sdk = fieldsOf(scrubbed.sdk)
  // `infer_ip` comes last to override a setting that the event brought along. The `sdk` field is
  // added even to an event that had none.
  return { ...scrubbed, sdk: { ...sdk, settings: { ...fieldsOf(sdk.settings), infer_ip: 'never' } } }
}

/**
 * Returns null for a breadcrumb to be dropped, which includes one without a category and `console`
 * ones, whose messages are printed text.
 */
export function scrubBreadcrumb(breadcrumb: unknown, { envValues }: ScrubOptions = {}): Fields | null {
  const { category, message, data } = fieldsOf(breadcrumb)
  if (typeof category !== 'string' || !BREADCRUMB_CATEGORIES.includes(category)) return null
  const keptData = mapFields(onlyFields(data, BREADCRUMB_DATA_KEEP), (value, name) =>
    BREADCRUMB_URLS.includes(name) ? scrubUrl(value, envValues) : redactText(value, envValues),
  )
  return {
    ...onlyFields(breadcrumb, ['type', 'category', 'level', 'timestamp']),
    ...(typeof message === 'string' && { message: redact(message, envValues) }),
    ...(Object.keys(keptData).length > 0 && { data: keptData }),
  }
}

/** For a page error without an error object the SDK makes up an `Error`; the real class stands in its message. */
export function typeOf(exception: unknown): string {
  const { type, value } = fieldsOf(exception)
  if (typeof type !== 'string') return ''
  if (type !== 'Error' || typeof value !== 'string') return type
  // `Uncaught CompileError: bad byte` gives `CompileError`. The class matters beyond its label:
  // `safeMessage` treats the engine's own error types differently from a plain `Error`.
  return /^Uncaught ([A-Z][A-Za-z]{2,40}): /.exec(value)?.[1] ?? type
}

export function scrubMechanism(mechanism: unknown): Fields | undefined {
  return isRecord(mechanism) ? onlyFields(mechanism, MECHANISM_KEEP) : undefined
}

function scrubField(name: string, value: unknown, options: ScrubOptions): unknown {
  const { envValues, home } = options
  const inner = fieldsOf(value)
  switch (name) {
    case 'debug_meta':
      return scrubDebugMeta(value, home)
    case 'message':
      return typeof value === 'string' ? scrubMessage(value) : undefined
    case 'logentry':
      return typeof inner.message === 'string' ? { message: scrubMessage(inner.message) } : undefined
    case 'exception':
      return Array.isArray(inner.values)
        ? { values: inner.values.map((one) => scrubException(one, options)) }
        : undefined
    case 'breadcrumbs':
      // A dropped breadcrumb becomes an empty list, which `flatMap` flattens away, so no null
      // stays among the others.
      return Array.isArray(value) ? value.flatMap((crumb) => scrubBreadcrumb(crumb, options) ?? []) : undefined
    case 'user':
      return typeof inner.id === 'string' && inner.id ? { id: redact(inner.id, envValues) } : undefined
    case 'tags':
      return mapFields(inner, (tag) => redactText(tag, envValues))
    case 'contexts':
      return mapFields(onlyFields(value, CONTEXT_KEEP), (context, kind) => scrubContext(kind, context, envValues))
    case 'request': {
      const url = scrubUrl(inner.url, envValues)
      // Only the address survives; headers, cookies and body go with the rest of the request.
      return url ? { url } : undefined
    }
    default:
      return EVENT_KEEP.includes(name) ? value : undefined
  }
}

/**
 * All or nothing: a message is either the known sentence about a process, sent as it is, or
 * replaced whole.
 */
function scrubMessage(message: string): string {
  return SDK_MESSAGE.test(message) ? message : MESSAGE_REMOVED
}

function scrubException(exception: unknown, { envValues, home, messagesLater }: ScrubOptions): Fields {
  // Worked out from the untouched exception before the fields are mapped, because both `type` and
  // `value` below depend on it, whatever their order.
  const type = typeOf(exception)
  return mapFields(fieldsOf(exception), (value, name) => {
    if (name === 'type') return typeof value === 'string' ? redact(type, envValues) : value
    // With `messagesLater` the raw message is passed on, since the later pass must judge it with
    // the environment's values at hand. This spares only exception messages; everything else is
    // scrubbed now.
    if (name === 'value' && typeof value === 'string')
      return messagesLater ? value : safeMessage(type, value, envValues)
    if (name === 'mechanism') return scrubMechanism(value)
    if (name === 'stacktrace' && isRecord(value)) return { frames: scrubFrames(value.frames, home) }
    return undefined
  })
}

function scrubContext(kind: string, context: unknown, envValues?: readonly string[]): Fields | undefined {
  if (!isRecord(context)) return undefined
  if (kind === 'trace') return onlyFields(context, TRACE_KEEP)
  return mapFields(context, (value, name) => {
    // `name` is dropped for a device alone, where it names the computer; for `os` it says which
    // system runs and is kept.
    const namesComputerOrPerson = CONTEXT_DROP_KEYS.includes(name) || (kind === 'device' && name === 'name')
    return namesComputerOrPerson ? undefined : redactText(value, envValues)
  })
}

/**
 * Numbers, booleans and nested objects pass unchanged; only a string is redacted.
 */
function redactText(value: unknown, envValues?: readonly string[]): unknown {
  return typeof value === 'string' ? redact(value, envValues) : value
}
