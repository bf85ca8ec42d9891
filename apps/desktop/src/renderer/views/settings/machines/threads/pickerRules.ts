import { byName } from '@varlo/backend/lib/nameOrder'
import type { T3Pick, T3ThreadList, T3ThreadRow } from '@varlo/protocol/t3Sharing'
import { counted } from '../../../../lib/words/format'

/** By thread id, whether it is to be shared. */
export type Wishes = ReadonlyMap<string, boolean>

/** A listed thread, or with no `thread` one that was picked and that T3 Code doesn't list now. */
export type PickerRow = T3Pick & { thread?: T3ThreadRow; shared: boolean; searched: string }

export const STATE_LABEL: Record<T3ThreadRow['state'], string> = {
  working: 'Working',
  waiting: 'Waiting for an answer',
  done: 'Done',
  failed: 'Failed',
  stopped: 'Stopped',
  idle: 'Idle',
}

/** By what is saved, so that no row moves while the person ticks. */
export function pickerRows({ threads, missing }: Pick<T3ThreadList, 'threads' | 'missing'>): PickerRow[] {
  const urgency = ({ state }: T3ThreadRow) => ['working', 'waiting'].indexOf(state)
  const sorted = threads
    .map((thread) => ({ thread, changedAt: Date.parse(thread.updatedAt ?? '') || 0 }))
    .sort(
      ({ thread: a, changedAt: aChanged }, { thread: b, changedAt: bChanged }) =>
        Number(b.shared) - Number(a.shared) ||
        urgency(b) - urgency(a) ||
        bChanged - aChanged ||
        byName(a.title, b.title),
    )
  const rowOf = ({ id, title, project }: T3Pick, thread?: T3ThreadRow) => ({
    ...{ id, title, project, thread, shared: thread?.shared ?? true },
    searched: [title, project, thread?.projectRoot, id].join(' ').toLowerCase(),
  })
  return [...sorted.map(({ thread }) => rowOf(thread, thread)), ...missing.map((pick) => rowOf(pick))]
}

export function matching(rows: PickerRow[], search: string): PickerRow[] {
  const words = search.toLowerCase().split(/\s+/)
  return rows.filter(({ searched }) => words.every((word) => searched.includes(word)))
}

/** A wish that a save or a change elsewhere has met drops out by itself. */
export function pendingChanges(rows: PickerRow[], draft: Wishes): Wishes {
  const changed = rows.filter(({ id, shared, thread }) => draft.get(id) === !shared && !thread?.fromZozu)
  return new Map(changed.map(({ id, shared }) => [id, !shared]))
}

/** Threads from the room are never named: they stay shared regardless. */
export function idsToShare({ threads, missing }: Pick<T3ThreadList, 'threads' | 'missing'>, changes: Wishes): string[] {
  const listed = threads.filter(({ id, shared, fromZozu }) => !fromZozu && (changes.get(id) ?? shared))
  return [...listed, ...missing.filter(({ id }) => !changes.has(id))].map(({ id }) => id)
}

export function changeText(changes: Wishes): string {
  const { sharing, stopping } = countsOf(changes)
  if (!stopping) return sharing ? `Share ${sharing} on save.` : 'Select threads to share, then save.'
  const start = sharing ? `Share ${sharing} and stop` : 'Stop'
  return `${start} sharing ${stopping} on save. A thread you stop sharing keeps running in T3 Code. What the room already has of it stays.`
}

export function savedText(changes: Wishes): string {
  const { sharing, stopping } = countsOf(changes)
  if (!stopping) return `Shared ${sharing} from this computer`
  return sharing ? `Shared ${sharing} and stopped sharing ${stopping}` : `Stopped sharing ${stopping}`
}

function countsOf(changes: Wishes) {
  const sharing = [...changes.values()].filter(Boolean).length
  const threads = (count: number) => count > 0 && counted(count, 'thread')
  return { sharing: threads(sharing), stopping: threads(changes.size - sharing) }
}
