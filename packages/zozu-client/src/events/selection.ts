/*
 * Turns command-line options into one `EventStreamSpec` per stream or throws a usage error. The
 * names are settled first, either from the `--event` list or from whichever single-stream options
 * were given. Starts, filters and targets are then worked out against those names and joined in
 * `selectStreams`. The order of the checks decides which complaint is shown when several apply.
 */
import { homedir } from 'node:os'
import {
  LOCAL_MCP_EVENT_NAMES,
  type LocalMcpEventName,
  MESSAGE_EVENT,
  PAIR_EVENT,
  RUN_EVENT,
  TASK_EVENT,
} from '@varlo/protocol/mcp/events'
import { messageOf } from '@varlo/protocol/messageOf'
import { usageError } from '../errors'
import { cursorPrefix, formatCursor, parseCursor } from './cursors'
import { ALERT_REASONS, type EventFilter, hasEventFilter, validateEventFilterForStream } from './filters'
import type { Cursors } from './severalStreams'
import type { EventStreamSpec } from './streamSpec'

/** The options that `wait`, `tail` and `listen` share. */
export interface StreamChoices {
  event?: string[]
  channel?: string
  thread?: string
  /**
   * Another word for `thread`; both together are refused, even with equal values.
   */
  re?: string
  from?: string
  /**
   * Another word for `from`, under the same rule.
   */
  by?: string
  text?: string
  reason?: string[]
  pair?: string
  runs?: boolean
  /**
   * A list with an entry chooses the stream of runs even without `runs`, unless `event` is used.
   */
  runId?: string[]
  tasks?: boolean
  project?: string
  ready?: boolean
  /**
   * At most one cursor per stream. A bare number will do for a single stream; several need
   * prefixes.
   */
  after?: string[]
  afterMessage?: string
  stateFile?: string
  teamId?: string
}

/**
 * Kept in lower case, because a given word is lowered before it is compared.
 */
const STREAM_ALIASES = {
  [MESSAGE_EVENT]: ['messages', 'message', 'addressed'],
  [RUN_EVENT]: ['runs', 'run'],
  [PAIR_EVENT]: ['pair', 'pairs'],
  [TASK_EVENT]: ['tasks', 'task'],
}

const NO_AFTER_WITH_TASKS = `--after is not supported with --tasks (${TASK_EVENT} is a live push-only stream without historical replay).`
const BLANK_PROJECT = '--project must be a non-empty projectId.'
const BLANK_AFTER_MESSAGE = '--after-message must be a non-empty messageId.'

/** The streams that the options ask for. Every wrong combination is refused here, before the room is asked anything. */
export function selectStreams(choices: StreamChoices): EventStreamSpec[] {
  // An empty `event` list counts as not given.
  const names = choices.event?.length ? resolveEventStreams(choices) : [resolveEventTarget(choices)]
  const starts = asUsage(() => parseMultiStreamAfter(choices.after ?? [], names))
  // Without `--event` this pair was refused above. With it, an anchor for messages may stand
  // beside a cursor for runs, so only the messages' own cursor clashes.
  const isAnchoredTwice = choices.afterMessage !== undefined && starts[MESSAGE_EVENT]
  refuseIf(isAnchoredTwice, `--after-message cannot be combined with --after for ${MESSAGE_EVENT}.`)
  // `stateFileOption` comes first in the condition, so a blank path is refused whichever streams
  // are chosen.
  if (stateFileOption(choices.stateFile) && names.includes(TASK_EVENT)) {
    const what = names.length > 1 ? `${TASK_EVENT} (live` : `--tasks (${TASK_EVENT} is a live`
    throw usageError(`--state-file is not supported with ${what} push-only stream without cursor replay).`)
  }
  const filters = resolveEventFilters(names, choices)
  // `filters` is in the order of `names`, so the index joins them.
  return names.map((name, index) => ({ name, ...targetOf(name, choices), after: starts[name], filter: filters[index] }))
}

/** Not every shell expands a `~`, nor any in `--state-file=~/file`. */
export function stateFileOption(path: string | undefined): string | undefined {
  refuseIf(isBlank(path), '--state-file must be a non-empty file path.')
  // Trimmed first, so that a `~` after a space still leads. `~ana/file` stays as it is. The
  // replacement is a function because a `$` in the home path would have a meaning in a replacement
  // string.
  return path?.trim().replace(/^~(?=[/\\])/, () => homedir())
}

export function parseEventStreamName(word: string): LocalMcpEventName | undefined {
  return LOCAL_MCP_EVENT_NAMES.find((name) => [name, ...STREAM_ALIASES[name]].includes(word.trim().toLowerCase()))
}

function resolveEventStreams(choices: StreamChoices): LocalMcpEventName[] {
  const { event = [], project, pair, afterMessage } = choices
  const withEvent = 'Specify stream names with --event (e.g. --event messages,runs,tasks) without --runs or --tasks.'
  refuseIf(choices.runs || choices.tasks, withEvent)
  // Each entry must be one word by now, as commas aren't split here. The set drops aliases of the
  // same stream and keeps the order of first mention.
  const names = new Set(event.map((word) => parseEventStreamName(word) ?? refuseStreamName(word)))
  // An empty string counts as given, so it too needs its stream.
  const lacks = (name: LocalMcpEventName, option: unknown) => option !== undefined && !names.has(name)
  refuseIf(lacks(TASK_EVENT, project ?? choices.ready), '--project and --ready require tasks in --event.')
  refuseIf(isBlank(project), BLANK_PROJECT)
  refuseIf(names.has(PAIR_EVENT) && !pair, '--event pair requires --pair <pairId>.')
  refuseIf(lacks(PAIR_EVENT, pair), '--pair requires pair in --event.')
  refuseIf(lacks(RUN_EVENT, choices.runId), '--run-id requires runs in --event.')
  refuseIf(lacks(MESSAGE_EVENT, choices.channel), '--channel requires messages in --event.')
  refuseIf(lacks(MESSAGE_EVENT, afterMessage), '--after-message requires messages in --event.')
  refuseIf(isBlank(afterMessage), BLANK_AFTER_MESSAGE)
  return [...names]
}

function resolveEventTarget(choices: StreamChoices): LocalMcpEventName {
  const { tasks, project, afterMessage } = choices
  // Given means not undefined: a blank value still takes part in the combination checks.
  const [pair, channel, anchor] = [choices.pair, choices.channel, afterMessage].map((given) => given !== undefined)
  const runs = choices.runs || choices.runId?.length
  const after = choices.after?.length
  refuseIf((project !== undefined || choices.ready) && !tasks, '--project and --ready require --tasks.')
  refuseIf(isBlank(project), BLANK_PROJECT)
  if (tasks) {
    refuseIf(pair || runs || channel, '--tasks cannot be combined with --channel, --pair, --runs, or --run-id.')
    refuseIf(after, NO_AFTER_WITH_TASKS)
    refuseIf(anchor, '--after-message cannot be combined with --tasks.')
    return TASK_EVENT
  }
  refuseIf(pair && (runs || channel), '--pair cannot be combined with --channel, --runs, or --run-id.')
  refuseIf(channel && runs, '--channel cannot be combined with --runs or --run-id.')
  refuseIf(anchor && after, '--after-message cannot be combined with --after.')
  refuseIf(anchor && pair, '--after-message cannot be combined with --pair.')
  refuseIf(anchor && runs, '--after-message cannot be combined with --runs or --run-id.')
  refuseIf(isBlank(afterMessage), BLANK_AFTER_MESSAGE)
  // By now pair, runs and channel exclude one another. With none of them, messages are the
  // default.
  if (pair) return PAIR_EVENT
  return runs ? RUN_EVENT : MESSAGE_EVENT
}

function parseMultiStreamAfter(pieces: string[], names: LocalMcpEventName[]): Cursors {
  // Set only when there is a single stream, which then needs no prefix to be recognised.
  const [only] = names.length === 1 ? names : []
  refuseIf(only && pieces.length > 1, 'Pass at most one --after cursor for a single event stream.')
  refuseIf(only === TASK_EVENT && pieces.length > 0, NO_AFTER_WITH_TASKS)
  const starts: Cursors = {}
  for (const piece of pieces) {
    const name = only ?? streamOfCursor(piece, names)
    refuseIf(starts[name], `Duplicate --after cursor for ${name}: "${starts[name]}" and "${piece}".`)
    // Parsing and formatting again gives one spelling: `run:0042` becomes `run:42`.
    starts[name] = formatCursor(name, parseCursor(name, piece, true) ?? 0)
  }
  return starts
}

function streamOfCursor(piece: string, names: LocalMcpEventName[]): LocalMcpEventName {
  // The whole piece must match, without spaces and with the prefix in lower case.
  const prefix = /^([a-z]+):\d+$/.exec(piece)?.[1]
  refuseIf(!prefix, `With multiple streams, prefix each --after cursor with addr:, run:, or pair: (got "${piece}").`)
  const name = LOCAL_MCP_EVENT_NAMES.find((other) => cursorPrefix(other) === prefix)
  // Thrown directly, since `refuseIf` wouldn't tell the compiler that `name` is defined below.
  if (!name) throw usageError(`Unknown --after cursor prefix "${prefix}:". Expected addr:, run:, or pair:.`)
  refuseIf(
    name === TASK_EVENT,
    `--after is not supported for ${name} (live push-only stream without historical replay).`,
  )
  const unselected = `--after cursor "${piece}" targets ${name}, which is not in the selected streams (${names.join(', ')}).`
  refuseIf(!names.includes(name), unselected)
  return name
}

/** Of several streams, only that of messages gets the thread and the reasons. */
function resolveEventFilters(names: LocalMcpEventName[], choices: StreamChoices): (EventFilter | undefined)[] {
  const { thread, re, by, text } = choices
  refuseIf(thread !== undefined && re !== undefined, 'Pass either --thread or --re, not both.')
  refuseIf(choices.from !== undefined && by !== undefined, 'Pass either --from or --by, not both.')
  const unknown = choices.reason?.find((reason) => !ALERT_REASONS.includes(reason.toLowerCase()))
  // Compared with undefined because an empty reason is found as `''`, which is falsy.
  refuseIf(unknown !== undefined, `Unknown --reason "${unknown}". Expected one of: ${ALERT_REASONS.join(', ')}.`)
  const [threadId, from] = [thread ?? re, choices.from ?? by]
  const reasons = [...new Set(choices.reason?.map((reason) => reason.toLowerCase()))]
  // The filters built below would drop both options without a word. A single stream keeps them and
  // leaves the judgement to `validateEventFilterForStream`.
  if (names.length > 1 && !names.includes(MESSAGE_EVENT)) {
    refuseIf(threadId !== undefined, 'threadId (--thread / --re) requires messages in --event.')
    refuseIf(reasons.length > 0, 'reasons (--reason) requires messages in --event.')
  }
  return names.map((name) => {
    const filter = names.length === 1 || name === MESSAGE_EVENT ? { threadId, from, text, reasons } : { from, text }
    asUsage(() => validateEventFilterForStream(name, filter))
    return hasEventFilter(filter) ? filter : undefined
  })
}

/**
 * Takes only what belongs to the stream: with messages and runs, the channel doesn't reach the
 * runs.
 */
function targetOf(name: LocalMcpEventName, { teamId, ...choices }: StreamChoices): Partial<EventStreamSpec> {
  switch (name) {
    case MESSAGE_EVENT:
      return { teamId, channelId: choices.channel, afterMessageId: choices.afterMessage }
    case RUN_EVENT:
      return { teamId, runIds: choices.runId }
    case PAIR_EVENT:
      return { teamId, pairId: choices.pair }
    case TASK_EVENT:
      return { teamId, projectId: choices.project?.trim(), readyOnly: choices.ready }
  }
}

function refuseStreamName(word: string): never {
  throw usageError(
    `Unknown --event "${word}". Expected one of: messages, runs, tasks, pair (or full zozu.* event names).`,
  )
}

/**
 * Judged by truthiness, so undefined and a count of 0 pass.
 */
function refuseIf(isWrong: unknown, complaint: string): void {
  if (isWrong) throw usageError(complaint)
}

/**
 * For synchronous checks only; a rejected promise would pass through. A usage error from inside is
 * wrapped again with its message.
 */
function asUsage<Result>(check: () => Result): Result {
  try {
    return check()
  } catch (error) {
    throw usageError(messageOf(error))
  }
}

/**
 * An option that wasn't given isn't blank.
 */
function isBlank(option: string | undefined): boolean {
  return option?.trim() === ''
}
