import { type EventOccurrence, MESSAGE_EVENT, TASK_EVENT } from '@varlo/protocol/mcp/events'
import type { ZozuClient } from '../client/zozuClient'
import { ZozuApiError } from '../errors'
import { clamp } from '../waits/clock'
import { resolveAnchors } from './anchors'
import { validateEventFilterForStream } from './filters'
import { HeardNotes } from './heard'
import { streamZozuEvents } from './live/liveStream'
import { switchUnder } from './stopping'
import { invalid } from './streamErrors'
import { argumentsOf, type EventStreamSpec, isWanted } from './streamSpec'

export interface Following {
  signal: AbortSignal
  onActive?(cursor: string): void
  /** For a failure that passes. */
  onTrouble?(error: Error): void
  /** The failure when the signal fires before the stream has started. */
  stopped?(doing: string): Error
}

export interface WaitOptions {
  timeoutMs?: number
  signal?: AbortSignal
}

export interface EventWaitResult {
  events: EventOccurrence[]
  cursor: string
  stopped: 'events' | 'timeout' | 'cancelled'
  waitedMs: number
}

/** Hands over every wanted event until the signal fires. It doesn't wait for the handler, which keeps its own order. */
export async function tailZozuEvents(
  client: ZozuClient,
  given: EventStreamSpec,
  onEvent: (event: EventOccurrence) => void,
  { signal, onActive, onTrouble, stopped = cancelledWhile }: Following,
): Promise<{ cursor: string }> {
  checkSpec(given)
  const spec = signal.aborted ? given : await resolveAnchors(client, given, signal, stopped)
  const notes = new HeardNotes(client)
  const { cursor, terminalError } = await streamZozuEvents(
    client,
    { name: spec.name, arguments: argumentsOf(spec), cursor: spec.after, allowBareCursor: true, signal },
    {
      onActive: ({ cursor }) => onActive?.(cursor),
      onEvent(event) {
        if (!isWanted(spec, event)) return
        onEvent(event)
        notes.add(event)
      },
      onTransientError: onTrouble,
    },
  )
  await notes.settled()
  if (terminalError) throw terminalError
  return { cursor }
}

/** The next wanted event; of a task board, all that one update brings. */
export async function waitForZozuEvents(
  client: ZozuClient,
  spec: EventStreamSpec,
  { onActive, ...options }: WaitOptions & Pick<Following, 'onActive'> = {},
): Promise<EventWaitResult> {
  const wait = startWait(options)
  const { cursor } = await tailZozuEvents(client, spec, wait.collect, { ...wait, onActive }).finally(wait.end)
  return { events: wait.events, cursor, ...wait.ending() }
}

/** The clock and the switch of one wait, which its first event, its time or its caller ends. */
export function startWait({ timeoutMs, signal }: WaitOptions) {
  const startedAt = Date.now()
  const limitMs = effectiveWaitMs(timeoutMs)
  const life: { readonly signal: AbortSignal; abort(): void } = switchUnder(signal)
  const events: EventOccurrence[] = []
  let isTimedOut = false
  const timer = setTimeout(() => {
    isTimedOut = !life.signal.aborted
    life.abort()
  }, limitMs)
  return {
    events,
    signal: life.signal,
    collect(event: EventOccurrence) {
      events.push(event)
      life.abort()
    },
    stopped: (doing: string) => (isTimedOut ? timedOutWhile(limitMs, doing) : cancelledWhile(doing)),
    end() {
      clearTimeout(timer)
      life.abort()
    },
    ending(): Pick<EventWaitResult, 'stopped' | 'waitedMs'> {
      const withoutEvents = isTimedOut ? 'timeout' : 'cancelled'
      return { stopped: events.length > 0 ? 'events' : withoutEvents, waitedMs: Date.now() - startedAt }
    },
  }
}

export function effectiveWaitMs(timeoutMs = 50_000): number {
  return clamp(timeoutMs, 10, 600_000)
}

export function timedOutWhile(limitMs: number, doing: string): ZozuApiError {
  return new ZozuApiError('timeout', 408, `Timed out after ${limitMs}ms while ${doing}.`)
}

function cancelledWhile(doing: string): ZozuApiError {
  return new ZozuApiError('cancelled', 499, `Cancelled while ${doing}.`)
}

function checkSpec({ name, after, afterMessageId, filter }: EventStreamSpec): void {
  if (after !== undefined && name === TASK_EVENT) {
    throw invalid(`after cursor is not supported for ${name} (live push-only stream).`)
  }
  if (afterMessageId !== undefined) {
    if (after !== undefined) throw invalid('Cannot specify both after and afterMessageId.')
    if (name !== MESSAGE_EVENT) throw invalid(`afterMessageId is only supported for ${MESSAGE_EVENT}.`)
  }
  validateEventFilterForStream(name, filter)
}
