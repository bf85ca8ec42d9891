import { sameDay } from '../../../lib/chat'
import type { CallRecord } from '../../../lib/room/records'
import { type CallEventKind, callActionsPlace, hasActions } from '../../call/history/callHistory'
import type { TimelineRow } from './timeline'

export interface CallRow {
  id: string
  block: number
  at: number
  startsDay: boolean
  call: CallRecord
  kind: CallEventKind
  /** The quiet calls after it that the same line stands for. */
  more: CallRecord[]
  /** The call whose proposed tasks stand under this row. */
  actionsOf?: CallRecord
}

type MessageRow = TimelineRow & Pick<CallRow, 'actionsOf'>
export type ChannelRow = MessageRow | CallRow

/** Whether the loaded messages reach back to the channel's start, and on to the present. */
export interface Reach {
  toStart: boolean
  toNow: boolean
}

/** A channel's calls among its messages, by time. */
export function withCalls(messageRows: TimelineRow[], calls: CallRecord[], reach: Reach): ChannelRow[] {
  if (calls.length === 0) return messageRows
  const from = reach.toStart ? 0 : (messageRows[0]?.message.postedAt ?? 0)
  const until = reach.toNow ? Infinity : (messageRows.at(-1)?.message.postedAt ?? 0)
  const events = calls.flatMap(eventsOf).filter(({ at }) => at >= from && at <= until)
  const rows = foldQuietCalls(joinWholeCalls(placeAmong(messageRows, events)))

  const shownIds = new Set(messageRows.map(({ id }) => id))
  const byNotes = new Map(calls.map((call) => [call.notesMessageId, call]))
  const placed: ChannelRow[] = []
  for (const row of rows) {
    const before = placed.at(-1)
    const startsDay = !before || !sameDay(timeOf(before), timeOf(row))
    if ('message' in row) {
      const continued = row.continued && before !== undefined && 'message' in before && !before.actionsOf
      placed.push({ ...row, startsDay, continued, actionsOf: byNotes.get(row.id) })
    } else {
      const actionsOf = row.kind !== 'started' && callActionsPlace(row.call, shownIds) === 'end' ? row.call : undefined
      placed.push({ ...row, startsDay, actionsOf, block: (before ?? messageRows[0])?.block ?? 0 })
    }
  }
  return placed
}

export function timeOf(row: ChannelRow): number {
  return 'message' in row ? row.message.postedAt : row.at
}

/** Messages keep their order, also where the room's clock was set back between them. */
function placeAmong(messageRows: TimelineRow[], events: CallRow[]): ChannelRow[] {
  const waiting = events.toSorted((one, other) => one.at - other.at)
  const rows = messageRows.flatMap((row): ChannelRow[] => {
    const next = waiting.findIndex(({ at }) => at >= row.message.postedAt)
    return [...waiting.splice(0, next < 0 ? waiting.length : next), row]
  })
  return [...rows, ...waiting]
}

function eventsOf(call: CallRecord): CallRow[] {
  const event = (kind: CallEventKind, at: number) => ({
    id: `${call.callId}-${kind}`,
    block: 0,
    at,
    startsDay: false,
    call,
    kind,
    more: [],
  })
  return [event('started', call.startedAt), ...(call.endedAt === undefined ? [] : [event('ended', call.endedAt)])]
}

function joinWholeCalls(rows: ChannelRow[]): ChannelRow[] {
  const areOneCall = (start?: ChannelRow, end?: ChannelRow) =>
    start && end && 'call' in start && 'call' in end && start.call === end.call && sameDay(start.at, end.at)
  return rows.flatMap((row, index): ChannelRow[] => {
    if (areOneCall(row, rows[index + 1])) return []
    return 'call' in row && areOneCall(rows[index - 1], row) ? [{ ...row, kind: 'whole' }] : [row]
  })
}

function foldQuietCalls(rows: ChannelRow[]): ChannelRow[] {
  const isQuiet = (row?: ChannelRow): row is CallRow =>
    row !== undefined && 'call' in row && row.kind === 'whole' && !hasActions(row.call)
  const folded: ChannelRow[] = []
  for (const row of rows) {
    const head = folded.at(-1)
    if (isQuiet(row) && isQuiet(head) && sameDay(head.at, row.at)) head.more.push(row.call)
    else folded.push(row)
  }
  return folded
}
