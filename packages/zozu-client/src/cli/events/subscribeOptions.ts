/*
 * Turns the raw options of `events subscribe` into checked groups: one entry per stream, the terms
 * that all streams share, the receiver's address settings, the event limit and the state file. The
 * names are read first, because the `--arg` and `--cursor` entries are matched against them. With
 * a single event the short forms `--args` and a bare cursor are accepted; with several, each entry
 * must say which event it is for.
 */
import { withoutTrailingSlashes } from '../../client/addresses'
import { usageError } from '../../errors'
import { stateFileOption } from '../../events/selection'
import { eventLimitOption } from '../options'
import { type Endpoint, parseHttpUrl, parseJsonObjectArg, parsePort, parsePositiveDuration } from './remoteOptions'

export interface SubscribeOptions extends Endpoint {
  args?: string
  arg?: string[]
  cursor?: string[]
  stateFile?: string
  ttl?: string
  maxAge?: string
  host?: string
  port?: string
  path?: string
  publicUrl?: string
  wellKnown?: boolean
  pollOnGap: boolean
  rotateSecret: boolean
  exec?: string
  failOnExecError?: boolean
  once?: boolean
  maxEvents?: string
}

/** Every wrong option is refused here, before anything is started or sent. */
export function readSubscribeOptions(typedNames: string[], options: SubscribeOptions) {
  const { host, wellKnown, path, publicUrl, pollOnGap, rotateSecret } = options
  const names = readNames(typedNames)
  const args = parsePerEventArgs(names, options)
  const cursors = parsePerEventCursors(names, options.cursor ?? [])
  const ttlMs = parsePositiveDuration(options.ttl, '--ttl')
  const maxAgeMs = parsePositiveDuration(options.maxAge, '--max-age')
  const port = parsePort(options.port)
  if (path !== undefined && !path.startsWith('/')) throw usageError("--path must start with '/'.")
  const publicBaseUrl = publicUrl === undefined ? undefined : parseHttpUrl(publicUrl, '--public-url')
  // The flag changes only how an exit code is judged, so without a command it would have no
  // effect.
  if (options.failOnExecError && !options.exec) throw usageError('--fail-on-exec-error requires --exec.')
  const maxEvents = eventLimitOption(options)
  const stateFile = stateFileOption(options.stateFile)
  if (stateFile && names.length > 1) {
    throw usageError(
      '--state-file currently supports a single event in events subscribe; pass repeatable --cursor ' +
        '<eventName>=<cursor> when subscribing to multiple events.',
    )
  }
  // One receiver serves all streams, so several events need a path each: `/hook` with two names
  // gives `/hook/1` and `/hook/2`. A single event keeps the path as typed, and without `--path` it
  // stays undefined for every stream.
  const pathOf = (index: number) => (path && names.length > 1 ? `${withoutTrailingSlashes(path)}/${index + 1}` : path)
  return {
    streams: names.map((name, index) => ({
      name,
      arguments: args.get(name),
      cursor: cursors.get(name),
      path: pathOf(index),
    })),
    terms: { ttlMs, maxAgeMs, publicBaseUrl, pollOnGap, rotateSecretOnRenew: rotateSecret },
    receiving: { host, port, wellKnown },
    maxEvents,
    stateFile,
  }
}

function readNames(typed: string[]): string[] {
  const names = typed.map((name) => name.trim())
  if (names.length === 0) throw usageError('Specify at least one event name to subscribe to.')
  if (names.includes('')) throw usageError('Event names in events subscribe must be non-empty.')
  // Finds a name whose first place lies before its own. The names are trimmed by now, so `a` and `
  // a ` count as the same event.
  const repeated = names.find((name, index) => names.indexOf(name) < index)
  if (repeated) throw usageError(`Duplicate event name "${repeated}" in events subscribe.`)
  return names
}

/**
 * An event without an entry is missing from the map, so its arguments are read as undefined later.
 * `--args` needs a single event, as nothing in it says which event it belongs to.
 */
function parsePerEventArgs(names: string[], { args, arg = [] }: SubscribeOptions): Map<string, object | undefined> {
  if (args !== undefined) {
    if (arg.length > 0) throw usageError('Pass either --args or --arg, not both.')
    if (names.length === 1) return new Map(names.map((name) => [name, parseJsonObjectArg(args, '--args')]))
    throw usageError('Use repeatable --arg <eventName>=<json> instead of --args when subscribing to multiple events.')
  }
  const byName = new Map<string, object | undefined>()
  for (const entry of arg) {
    const [name, json] = splitEntry(entry, names, '--arg', '--arg must use <eventName>=<json> format')
    if (byName.has(name)) throw usageError(`Duplicate --arg entry for event "${name}".`)
    byName.set(name, parseJsonObjectArg(json, `--arg ${name}`))
  }
  return byName
}

function parsePerEventCursors(names: string[], entries: string[]): Map<string, string> {
  // `only` is set for a single event, whose cursor may come with or without its name. For event
  // `a`, both `a=5` and `5` give `5`, while `b=5` is kept whole as a cursor.
  const [only] = names.length === 1 ? names : []
  if (only) {
    if (entries.length > 1) throw usageError('Pass at most one --cursor when subscribing to a single event.')
    return new Map(entries.map((entry) => [only, entry.startsWith(`${only}=`) ? entry.slice(only.length + 1) : entry]))
  }
  const byName = new Map<string, string>()
  for (const entry of entries) {
    const [name, cursor] = splitEntry(
      entry,
      names,
      '--cursor',
      'With multiple events, prefix each --cursor with <eventName>=<cursor>',
    )
    if (!cursor) throw usageError(`--cursor for "${name}" must be non-empty.`)
    if (byName.has(name)) throw usageError(`Duplicate --cursor for event "${name}".`)
    byName.set(name, cursor)
  }
  return byName
}

function splitEntry(entry: string, names: string[], option: string, form: string): [name: string, value: string] {
  const at = entry.indexOf('=')
  // Refuses an entry without `=` (-1) and one with nothing before it (0).
  if (at <= 0) throw usageError(`${form} (got "${entry}").`)
  const name = entry.slice(0, at).trim()
  // Only the first `=` splits, so the value may hold more of them: `a={"q":"x=y"}` gives the name
  // `a` and the value `{"q":"x=y"}`. The name is trimmed, the value isn't.
  if (names.includes(name)) return [name, entry.slice(at + 1)]
  throw usageError(`${option} targets "${name}", which is not in the subscribed events (${names.join(', ')}).`)
}
