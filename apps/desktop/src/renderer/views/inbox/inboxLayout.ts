import { byName } from '@varlo/backend/lib/nameOrder'
import type { ProjectFilter } from '../../lib/navigation/inboxOptions'
import type { InboxLists, InboxRow, Project } from '../../lib/room/records'
import { isAllOffline } from '../../lib/work/work'
import { rowId, type Viewer } from './rowRules'

/** In the order in which they are shown, and walked by the keys. */
export const SECTIONS = [
  { key: 'needsYou', label: 'Needs you' },
  { key: 'working', label: 'Working' },
  { key: 'offline', label: 'Machine offline' },
  { key: 'done', label: 'Done' },
] as const

export type SectionKey = (typeof SECTIONS)[number]['key']
export type InboxView = 'mine' | 'team'

export interface InboxEntry {
  id: string
  /** It has left, and only its place is still there. */
  isGone?: true
  section: SectionKey
  row: InboxRow
}

export type Placed = Record<SectionKey, InboxEntry[]>

export interface InboxGroup {
  key: string
  name?: string
  entries: InboxEntry[]
}

interface Showing {
  view: InboxView
  projectFilter: ProjectFilter
  /** The rows whose settle or snooze is still to be sent. */
  held: ReadonlySet<string>
}

const NO_PROJECT = { key: 'none', name: 'No project' }
const UNFILED = { key: 'unfiled', name: 'Unfiled' }

export function placeRows(inbox: InboxLists | undefined, viewer: Viewer, showing: Showing): Placed {
  const { view, projectFilter, held } = showing
  const placed: Placed = { needsYou: [], working: [], offline: [], done: [] }
  for (const list of ['needsYou', 'working', 'done'] as const) {
    for (const row of inbox?.[list] ?? []) {
      if (held.has(rowId(row)) || (projectFilter !== 'all' && row.projectId !== projectFilter)) continue
      const section = list !== 'done' && isAllOffline(row.runs, viewer.offline) ? 'offline' : list
      placed[section].push({ id: `${section}:${rowId(row)}`, section, row })
    }
  }
  const rank = ({ row }: InboxEntry) => (row.waitingOn.some(({ memberId }) => memberId === viewer.me) ? 0 : 1)
  if (view === 'team') placed.needsYou.sort((one, other) => rank(one) - rank(other))
  return placed
}

/** The lists as they are now, with each row where it was `before`. */
export function keepPlaces(before: Placed, now: Placed): Placed {
  const idOf = ({ id }: InboxEntry) => id
  const kept: Placed = {
    needsYou: keepItems(before.needsYou, now.needsYou, idOf),
    working: keepItems(before.working, now.working, idOf),
    offline: keepItems(before.offline, now.offline, idOf),
    done: keepItems(before.done, now.done, idOf),
  }
  // An empty place holds up what is below it, and at the end of all there is nothing.
  for (const { key } of SECTIONS.toReversed()) {
    kept[key] = kept[key].slice(0, kept[key].findLastIndex(({ isGone }) => !isGone) + 1)
    if (kept[key].length > 0) break
  }
  return kept
}

/** What has gone leaves its place empty, and what is new comes last. */
export function keepItems<Item extends object>(
  before: readonly (Item & { isGone?: true })[],
  now: readonly Item[],
  idOf: (item: Item) => string,
): (Item & { isGone?: true })[] {
  const present = new Map(now.map((item) => [idOf(item), item]))
  const known = new Set(before.map(idOf))
  const kept = before.map((item) => present.get(idOf(item)) ?? { ...item, isGone: true as const })
  return [...kept, ...now.filter((item) => !known.has(idOf(item)))]
}

/** Projects by name, then what has none, then what is unfiled. The keys keep to the room's order all the same. */
export function groupByProject(entries: InboxEntry[], projects: readonly Project[] = []): InboxGroup[] {
  const names = new Map<string, string>(projects.map(({ projectId, name }) => [projectId, name]))
  const keyOf = ({ row }: InboxEntry) => (row.unfiled ? UNFILED.key : (row.projectId ?? NO_PROJECT.key))
  const projectGroups = [...new Set(entries.map(keyOf))]
    .filter((key) => key !== NO_PROJECT.key && key !== UNFILED.key)
    .sort((one, other) => byName(names.get(one) ?? '', names.get(other) ?? ''))
    .map((key) => ({ key, name: names.get(key) ?? 'Project' }))
  return [...projectGroups, NO_PROJECT, UNFILED]
    .map((group) => ({ ...group, entries: entries.filter((entry) => keyOf(entry) === group.key) }))
    .filter((group) => group.entries.length > 0)
}
