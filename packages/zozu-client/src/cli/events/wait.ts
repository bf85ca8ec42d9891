/*
 * Waits for a wanted event within a time limit, prints the outcome and, with a state file, records
 * how far it got. `wait` prepares the streams, waits on one or several of them, then looks briefly
 * whether more has come already, so that the output can say so. Progress is noted and saved only
 * after printing, and not at all when the wait was cancelled. The client is closed and the stop
 * signal cleaned up on every way out of the wait.
 */
import { MESSAGE_EVENT, TASK_EVENT } from '@varlo/protocol/mcp/events'
import type { ZozuClient } from '../../client/zozuClient'
import { usageError } from '../../errors'
import { resolveAnchors } from '../../events/anchors'
import { parseDurationMs } from '../../events/durations'
import { formatEventLine } from '../../events/eventLine'
import {
  type EventWaitResult,
  effectiveWaitMs,
  startWait,
  timedOutWhile,
  type WaitOptions,
  waitForZozuEvents,
} from '../../events/following'
import { pollZozuEvents } from '../../events/poll'
import { type Prepared, prepareEventStreams } from '../../events/preparation'
import { type StreamChoices, selectStreams, stateFileOption } from '../../events/selection'
import { type Cursors, waitForAnyZozuEvent } from '../../events/severalStreams'
import { argumentsOf, type EventStreamSpec, isWanted } from '../../events/streamSpec'
import type { CommandContext } from '../context'

/**
 * `cursors` is filled when several streams were waited on. A single stream has only `cursor`.
 */
type WaitResult = EventWaitResult & { cursors?: Cursors }

const PREPARING = 'preparing wait --state-file'
/**
 * Bounds the look for further events, so that a slow server can't hold back a result that is
 * already there for long.
 */
const LOOK_AHEAD_MS = 5000

export async function wait(context: CommandContext, options: StreamChoices & { timeout?: string }): Promise<void> {
  const limitMs = effectiveWaitMs(readTimeout(options.timeout))
  const selected = selectStreams(options)
  const stateFile = stateFileOption(options.stateFile)
  const client = await context.makeClient()
  const { signal, cleanup } = context.makeStopSignal()
  try {
    const deadline = Date.now() + limitMs
    const { specs, progress } = await prepareInTime(client, selected, stateFile, { timeoutMs: limitMs, signal })
    // With a state file, preparing and waiting share one limit: of 30000 ms, a preparation of 4000
    // ms leaves 26000 ms. Without one, the wait gets the full limit again.
    const timeoutMs = stateFile ? deadline - Date.now() : limitMs
    if (timeoutMs <= 0) throw timedOutWhile(limitMs, PREPARING)
    const { result, reached } = await waitOn(client, specs, { timeoutMs, signal })
    const more = await moreWaits(client, specs, result, signal)
    const next = stateFile ? 'The same line gives the next' : `Wait again with --after ${startOfNext(result, options)}`
    const hint = `More waits, and may take this back: read it before you act. ${next}.`
    if (more) await context.print({ ...result, more, hint }, `${resultText(result)}\n${hint}`)
    else await context.print(result, resultText(result))

    // Only now: the file must never move past output that wasn't written.
    if (result.stopped === 'cancelled') return
    for (const event of result.events) progress.noteHandled(event)
    // A timeout also moves the streams to the cursors they reached. After a match only the printed
    // events are noted.
    if (result.stopped === 'timeout') {
      for (const [name, cursor] of Object.entries(reached)) progress.noteReached(name, cursor)
    }
    await progress.save()
  } finally {
    cleanup()
    await client.close()
  }
}

/** A run's event may come before the messages were looked at. They then still start at --after-message. */
function startOfNext({ cursor, cursors = { [MESSAGE_EVENT]: cursor } }: WaitResult, { afterMessage }: StreamChoices) {
  // The task cursor is dropped, because a board's past can't be read again. The others are joined
  // with commas, so `m5` and `r9` give `m5,r9`. If none is left, the plain `cursor` is used.
  const { [TASK_EVENT]: _live, ...replayable } = cursors
  const start = Object.values(replayable).join(',') || cursor
  return afterMessage !== undefined && cursors[MESSAGE_EVENT] ? `${start} in place of --after-message` : start
}

function readTimeout(text: string | undefined): number | undefined {
  if (text === undefined) return undefined
  const timeoutMs = parseDurationMs(text)
  // A duration of zero is refused along with text that can't be parsed. A missing option passes as
  // undefined, and `effectiveWaitMs` settles the limit.
  if (!timeoutMs) throw usageError('--timeout must be a positive duration like "30s", "2m", or "5000ms".')
  return timeoutMs
}

function prepareInTime(
  client: ZozuClient,
  selected: EventStreamSpec[],
  stateFile: string | undefined,
  limits: WaitOptions,
): Promise<Prepared> {
  const { signal, stopped, end } = startWait(limits)
  // If the signal was aborted, the error is most likely just its effect, so it is replaced by one
  // that names the step that was cut short. Other errors pass unchanged.
  return prepareEventStreams(client, selected, { stateFile, hearsWhatWaits: true, signal })
    .catch((error) => Promise.reject(signal.aborted ? stopped(stateFile ? PREPARING : 'looking up --channel') : error))
    .finally(end)
}

/** `reached` leaves out a stream that never became active: its cursor of 0 would replay all that the room keeps. */
async function waitOn(client: ZozuClient, specs: EventStreamSpec[], limits: WaitOptions) {
  const [spec] = specs
  if (!spec || specs.length > 1) {
    const result = await waitForAnyZozuEvent(client, specs, limits)
    return { result, reached: result.cursors }
  }
  // Set by the callback during the wait. While it is false, `reached` stays empty and the state
  // file isn't moved for this stream.
  let wasActive = false
  const result = await waitForZozuEvents(client, spec, { ...limits, onActive: () => (wasActive = true) })
  return { result, reached: wasActive ? { [spec.name]: result.cursor } : {} }
}

/** Whether another wanted event has come already. A look that fails holds nothing back. */
async function moreWaits(
  client: ZozuClient,
  specs: EventStreamSpec[],
  { events: [event], cursor, cursors }: WaitResult,
  stop: AbortSignal,
): Promise<boolean> {
  const signal = AbortSignal.any([stop, AbortSignal.timeout(LOOK_AHEAD_MS)])
  const looks = specs.map((spec) => {
    // The look starts behind what this wait has read: at the stream's own cursor, else at the
    // result's cursor if the event came from this stream, else where the stream was asked to
    // start. Without any of these the answer is no.
    const from = cursors?.[spec.name] ?? (spec.name === event?.name ? cursor : spec.after)
    return from !== undefined && holdsMore(client, spec, from, signal).catch(() => false)
  })
  return event !== undefined && (await Promise.all(looks)).includes(true)
}

async function holdsMore(client: ZozuClient, asked: EventStreamSpec, after: string, signal: AbortSignal) {
  // A board's past can't be read again.
  if (asked.name === TASK_EVENT) return false
  const spec = await resolveAnchors(client, asked, signal)
  const question = { name: spec.name, arguments: argumentsOf(spec), allowBareCursor: true, signal }
  let page = await pollZozuEvents(client, { ...question, cursor: after })
  // Unwanted events don't end the search. If the first page holds three of them and `hasMore` is
  // set, the next page is read from that page's cursor.
  while (page.hasMore && !page.events.some((event) => isWanted(spec, event))) {
    page = await pollZozuEvents(client, { ...question, cursor: page.cursor })
  }
  return page.events.some((event) => isWanted(spec, event))
}

function resultText({ events, stopped, waitedMs, cursor, cursors }: WaitResult): string {
  if (events.length > 0) return events.map(formatEventLine).join('\n')
  // A wait without events reads like `(timeout after 30000ms; cursor 42)`. An empty `cursors`
  // falls back to `cursor`.
  const standing = cursors ? `cursors ${Object.values(cursors).join(', ') || cursor}` : `cursor ${cursor}`
  return `(${stopped} after ${waitedMs}ms; ${standing})`
}
