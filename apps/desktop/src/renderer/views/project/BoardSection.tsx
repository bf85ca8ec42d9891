import type { ReactNode } from 'react'
import { Badge } from '../../components/Badge'
import { Icon } from '../../components/Icon'
import { StateIcon } from '../../components/StateIcon'
import type { TaskRow } from '../../lib/room/records'
import { isAllOffline } from '../../lib/work/work'
import { type BoardViewer, TaskCards } from './TaskCards'

/** The most urgent first. */
export const COLUMNS = [
  { key: 'needs_someone', label: 'Needs someone', state: 'waiting', rule: 'A run is waiting or failed.' },
  { key: 'working', label: 'Working', state: 'working', rule: 'A run is in progress.' },
  { key: 'not_started', label: 'Not started', state: 'not_started', rule: 'No runs started yet.' },
  { key: 'done', label: 'Done', state: 'done', rule: 'All runs finished or task settled.' },
] as const

interface BoardSectionProps {
  column: (typeof COLUMNS)[number]
  tasks: TaskRow[]
  viewer: BoardViewer
  /** Follows the cards, and keeps a section without any in view. */
  children?: ReactNode
}

export function BoardSection({ column, tasks, viewer, children }: BoardSectionProps) {
  if (tasks.length === 0 && !children) return null
  const { offlineIds } = viewer
  const isAway = (task: TaskRow) => offlineIds !== undefined && isAllOffline(task.runs, offlineIds)
  const here = tasks.filter((task) => !isAway(task))
  const away = tasks.filter(isAway)
  return (
    <section className="board-section" aria-label={column.label}>
      <header title={column.rule}>
        <span aria-hidden>
          <StateIcon state={column.state} label={column.rule} size={16} still />
        </span>
        <h2>{column.label}</h2>
        {here.length > 0 && <Badge>{here.length}</Badge>}
      </header>
      <TaskCards tasks={here} viewer={viewer} raised={column.key === 'needs_someone'} />
      {away.length > 0 && (
        <p className="board-divider">
          <Icon name="offline" />
          Machine offline: {away.length}
        </p>
      )}
      <TaskCards tasks={away} viewer={viewer} underDivider />
      {children}
    </section>
  )
}
