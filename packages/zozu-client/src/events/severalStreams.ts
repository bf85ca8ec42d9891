/*
 * Follows several event streams at once and gathers the cursor that each has reached. A tail and a
 * wait both check their specs and then share `followAll`, which runs one `tailZozuEvents` per
 * stream under a common switch. A wait differs in collecting events and stopping by its own
 * signal. Cursors are keyed by stream name, so no name may occur twice.
 */
import type { EventOccurrence, LocalMcpEventName } from '@varlo/protocol/mcp/events'
import type { ZozuClient } from '../client/zozuClient'
import { formatCursor } from './cursors'
import { type EventWaitResult, startWait, tailZozuEvents, type WaitOptions } from './following'
import { switchUnder } from './stopping'
import { invalid } from './streamErrors'
import type { EventStreamSpec } from './streamSpec'

/** A stream that hasn't said where it stands has no entry. */
export type Cursors = Partial<Record<LocalMcpEventName, string>>

export interface Listeners {
  onActive?(name: LocalMcpEventName, cursor: string): void
  onEvent(event: EventOccurrence): void
  onTrouble?(error: Error): void
}

/** Until the signal fires, or one stream fails: that ends the others too. */
export async function tailAnyZozuEvents(
  client: ZozuClient,
  specs: EventStreamSpec[],
  listeners: Listeners,
  { signal }: { signal: AbortSignal },
): Promise<{ cursors: Cursors }> {
  checkSpecs(specs, 'tail')
  return { cursors: await followAll(client, specs, listeners, signal) }
}

/** There is no ranking: the first wanted event of any stream ends the wait. */
export async function waitForAnyZozuEvent(
  client: ZozuClient,
  specs: EventStreamSpec[],
  options: WaitOptions = {},
): Promise<EventWaitResult & { cursors: Cursors }> {
  const { name } = checkSpecs(specs, 'wait')
  const wait = startWait(options)
  // `finally` ends the wait even when a stream fails.
  const cursors = await followAll(client, specs, { onEvent: wait.collect }, wait.signal).finally(wait.end)
  // The event that ended the wait comes first, then the first stream's cursor, then that of any
  // other, and last the very beginning.
  const cursor = wait.events[0]?.cursor ?? cursors[name] ?? Object.values(cursors)[0] ?? formatCursor(name, 0)
  return { events: wait.events, cursors, cursor, ...wait.ending() }
}

async function followAll(client: ZozuClient, specs: EventStreamSpec[], listeners: Listeners, signal: AbortSignal) {
  const cursors: Cursors = Object.fromEntries(specs.flatMap(({ name, after }) => (after ? [[name, after]] : [])))
  const life = switchUnder(signal)
  const failures: unknown[] = []

  async function follow(spec: EventStreamSpec): Promise<void> {
    const onActive = (cursor: string) => {
      cursors[spec.name] = cursor
      listeners.onActive?.(spec.name, cursor)
    }
    try {
      const { cursor } = await tailZozuEvents(client, spec, listeners.onEvent, {
        signal: life.signal,
        onActive,
        onTrouble: listeners.onTrouble,
      })
      // A stream that had no start and never became active stays without an entry.
      if (cursors[spec.name]) cursors[spec.name] = cursor
    } catch (error) {
      // What a stream says while it is being stopped is no failure.
      if (!life.signal.aborted) failures.push(error)
      // Must follow the check: aborting first would make this failure look like part of the
      // stopping.
      life.abort()
    }
  }

  // `follow` catches what its stream throws, so this waits until all have stopped and the cursors
  // are final.
  await Promise.all(specs.map(follow))
  if (failures.length > 0) throw failures[0]
  return cursors
}

function checkSpecs(specs: EventStreamSpec[], use: 'wait' | 'tail'): EventStreamSpec {
  const repeated = specs.find(({ name }, index) => specs.findIndex((other) => other.name === name) < index)
  if (repeated) throw invalid(`Duplicate stream "${repeated.name}" in multi-stream ${use}.`)
  if (!specs[0]) throw invalid('At least one event stream spec is required.')
  return specs[0]
}
