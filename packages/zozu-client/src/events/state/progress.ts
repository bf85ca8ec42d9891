import type { EventOccurrence } from '@varlo/protocol/mcp/events'
import { durableReplayCursorForEvent, shouldAdvanceLocalCursor } from '../cursors'
import type { EventsScope } from './scope'
import { documentOf, type StreamState } from './stateFile'
import type { StateStore } from './stateStore'

/** How far each stream has been handled. Without a file it lasts only as long as the command. */
export class Progress {
  constructor(
    private readonly streams: Record<string, StreamState>,
    private readonly file?: { store: StateStore; scope: EventsScope },
  ) {}

  isHandled({ name, eventId }: EventOccurrence): boolean {
    return this.streams[name]?.seen.has(eventId) ?? false
  }

  noteHandled({ name, eventId, cursor }: EventOccurrence): void {
    this.streams[name]?.seen.add(eventId)
    this.noteReached(name, durableReplayCursorForEvent(name, cursor))
  }

  /** A stream's cursor begins at its start, which a person may have put back. From there it only moves forward. */
  noteReached(name: string, cursor: string): void {
    const stream = this.streams[name]
    if (stream && shouldAdvanceLocalCursor(stream.cursor, cursor)) stream.cursor = cursor
  }

  async save(): Promise<void> {
    const { file, streams } = this
    await file?.store.save(() => documentOf({ scope: file.scope, streams }))
  }
}
