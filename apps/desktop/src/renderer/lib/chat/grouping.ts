import type { Message } from '../room/records'
import { dateFormat } from '../words/dateFormat'
import { MINUTE } from '../words/format'

const GROUP_GAP_MS = 5 * MINUTE
const DAY_WORDS = { weekday: 'long', month: 'long', day: 'numeric' } as const
const day = dateFormat(DAY_WORDS)
const dayWithYear = dateFormat({ ...DAY_WORDS, year: 'numeric' })

export interface GroupPart {
  authorId: string
  at: number
  /** False for what keeps a head of its own. */
  plain: boolean
}

type Grouped = Pick<Message, 'asRun' | 'postedAt' | 'system' | 'deletedAt' | 'pinned'> & {
  author: { memberId: string }
}

export function groupPart({ author, asRun, postedAt, system, deletedAt, pinned }: Grouped): GroupPart {
  return {
    // With the driver, so that a change of driver shows who answers for the run now.
    authorId: asRun ? `run:${asRun.runId}:${author.memberId}` : author.memberId,
    at: postedAt,
    plain: !system && !deletedAt && !pinned,
  }
}

/** Whether `next` goes on under the head of `prev`. Pass no `prev` when a line stands between the two. */
export function continuesRun(prev: GroupPart | undefined, next: GroupPart): boolean {
  if (!prev?.plain || !next.plain || prev.authorId !== next.authorId) return false
  return next.at >= prev.at && next.at - prev.at <= GROUP_GAP_MS && sameDay(prev.at, next.at)
}

export function sameDay(one: number, other: number): boolean {
  return new Date(one).setHours(0, 0, 0, 0) === new Date(other).setHours(0, 0, 0, 0)
}

export function dayLabel(at: number, now = Date.now()): string {
  if (sameDay(at, now)) return 'Today'
  const today = new Date(now)
  if (sameDay(at, new Date(now).setDate(today.getDate() - 1))) return 'Yesterday'
  return (new Date(at).getFullYear() === today.getFullYear() ? day : dayWithYear)().format(at)
}
