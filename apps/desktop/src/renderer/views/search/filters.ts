import type { SearchSpec } from '../../lib/navigation/routes'
import type { ChannelId, MemberId } from '../../lib/room/records'
import { DAY } from '../../lib/words/format'

/** The option that narrows nothing. */
export const ANY = 'any'

export const WHEN_OPTIONS = [
  { value: ANY, label: 'Any time' },
  { value: 'today', label: 'Today' },
  { value: 'week', label: 'Past 7 days' },
  { value: 'month', label: 'Past 30 days' },
  { value: 'custom', label: 'Between dates' },
] as const

export const HAS_OPTIONS = [
  { value: ANY, label: 'Any message' },
  { value: 'attachment', label: 'With attachments' },
  { value: 'link', label: 'With links' },
] as const

export const SORT_OPTIONS = [
  { value: 'relevance', label: 'Best match first' },
  { value: 'newest', label: 'Newest first' },
] as const

export type Order = (typeof SORT_OPTIONS)[number]['value']

export interface Filters {
  channelId: ChannelId | typeof ANY
  authorId: MemberId | typeof ANY
  when: (typeof WHEN_OPTIONS)[number]['value']
  /** Where the chosen stretch starts. Fixed at the choice: a bound that moved would start the search anew. */
  since?: number
  /** The date fields, as YYYY-MM-DD or empty. They count only for `custom`. */
  from: string
  to: string
  has: (typeof HAS_OPTIONS)[number]['value']
}

export const NO_FILTERS: Filters = { channelId: ANY, authorId: ANY, when: ANY, from: '', to: '', has: ANY }

export function hasFilters({ channelId, authorId, when, from, to, has }: Filters): boolean {
  return [channelId, authorId, when, has].some((choice) => choice !== ANY) || from !== '' || to !== ''
}

export function searchSpec(query: string, order: Order, filters: Filters): SearchSpec {
  const { channelId, authorId, when, since, from, to, has } = filters
  return {
    query,
    sort: order === 'newest' ? order : undefined,
    channelId: channelId === ANY ? undefined : channelId,
    authorId: authorId === ANY ? undefined : authorId,
    from: when === 'custom' ? dayBound(from, false) : since,
    to: when === 'custom' ? dayBound(to, true) : undefined,
    has: has === ANY ? undefined : has,
  }
}

export function stretchStart(when: Filters['when'], now = Date.now()): number | undefined {
  if (when === 'today') return new Date(now).setHours(0, 0, 0, 0)
  if (when === 'week') return now - 7 * DAY
  return when === 'month' ? now - 30 * DAY : undefined
}

/** That day's first millisecond on this computer, or its last. */
function dayBound(value: string, end: boolean): number | undefined {
  const [year, month, day] = value.split('-').map(Number)
  if (!year || !month || !day) return undefined
  return end ? new Date(year, month - 1, day + 1).getTime() - 1 : new Date(year, month - 1, day).getTime()
}
