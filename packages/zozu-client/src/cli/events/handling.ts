import type { EventOccurrence } from '@varlo/protocol/mcp/events'
import { Queue } from '@varlo/protocol/queue'
import type { ZozuClient } from '../../client/zozuClient'
import { printable } from '../../events/eventLine'
import { prepareEventStreams } from '../../events/preparation'
import { tailAnyZozuEvents } from '../../events/severalStreams'
import { switchUnder } from '../../events/stopping'
import type { EventStreamSpec } from '../../events/streamSpec'
import type { CommandContext } from '../context'

/** Each answers when its piece of work is over, and never fails. */
export interface QueuedListeners {
  onActive(name: string, cursor: string | null): Promise<void>
  onEvent(event: EventOccurrence): Promise<void>
  onTrouble(error: { message: unknown }): void
}

/** Where events come from. It ends when the signal fires. */
export type EventSource = (
  specs: EventStreamSpec[],
  listeners: QueuedListeners,
  signal: AbortSignal,
) => Promise<unknown>

interface Handling {
  stateFile?: string
  /** Without one, the room is watched directly. */
  source?: EventSource
  maxEvents?: number
  announce?(name: string, cursor: string | null): Promise<void>
  /** False leaves the event to be delivered again after a restart. */
  handle(event: EventOccurrence, stop: AbortSignal): Promise<boolean>
}

/**
 * Handles events one at a time, in order, until stopped. The state file moves past an event only once it has been
 * handled, and the first failure ends everything.
 */
export async function handleEvents(
  context: CommandContext,
  client: ZozuClient,
  selected: EventStreamSpec[],
  { stateFile, source, maxEvents, announce, handle }: Handling,
): Promise<void> {
  const stop = context.makeStopSignal()
  const life = switchUnder(stop.signal)
  const { signal } = life
  const pieces = new Queue()
  const failures: unknown[] = []
  let handledCount = 0
  let toldTrouble: string | undefined

  function fail(error: unknown): void {
    failures.push(error)
    life.abort()
  }

  const inTurn = (piece: () => Promise<void>) => pieces.run(() => (signal.aborted ? undefined : piece().catch(fail)))

  /** A failure that lasts is told once. */
  function tellTrouble({ message }: { message: unknown }): void {
    const trouble = printable(String(message))
    if (signal.aborted || trouble === toldTrouble) return
    toldTrouble = trouble
    void context.err(`${trouble} Still trying.\n`)
  }

  async function follow(): Promise<void> {
    const preparing = { stateFile, resolvesAnchors: source !== undefined, signal }
    const { specs, progress } = await prepareEventStreams(client, selected, preparing)
    const listeners: QueuedListeners = {
      onTrouble: tellTrouble,
      onActive: (name, cursor) =>
        inTurn(async () => {
          await announce?.(name, cursor)
          if (cursor === null) return
          progress.noteReached(name, cursor)
          await progress.save()
        }),
      onEvent: (event) =>
        inTurn(async () => {
          toldTrouble = undefined
          if (progress.isHandled(event) || !(await handle(event, stop.signal))) return
          progress.noteHandled(event)
          await progress.save()
          if (++handledCount === maxEvents) life.abort()
        }),
    }
    await (source ? source(specs, listeners, signal) : tailAnyZozuEvents(client, specs, listeners, { signal }))
  }

  // What fails because we are stopping is no failure.
  await follow().catch((error) => signal.aborted || fail(error))
  await pieces.settled()
  life.abort()
  stop.cleanup()
  await client.close()
  if (failures.length > 0) throw failures[0]
}
