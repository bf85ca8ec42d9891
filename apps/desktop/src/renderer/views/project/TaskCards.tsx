/*
 * Lays out a column's tasks as cards, each of which opens its task when pressed. The runs are
 * first combined with the set of offline machines, then the card hands them to TaskNote for its
 * one line of text and to RunChips for the chips. Where the team has agents, an open task also
 * gets a button beside the card that opens the dialog for giving it away.
 */
import type { Id } from '@varlo/backend/dataModel'
import { memo } from 'react'
import { Face } from '../../components/Faces'
import { IconButton } from '../../components/IconButton'
import { useNav } from '../../lib/navigation/nav'
import { useShellDialogs } from '../../lib/navigation/shellDialogs'
import { sameValue } from '../../lib/react/sameValue'
import type { TaskRow } from '../../lib/room/records'
import { type PlacedRun, placeRuns } from './cardRules'
import { RunChips } from './RunChips'
import { TaskNote } from './TaskNote'

export interface BoardViewer {
  me: string
  /** Absent while the machines load. */
  offlineIds: ReadonlySet<Id<'machines'>> | undefined
  /** The team has one to give a task to. */
  hasAgents?: boolean
}

interface TaskCardsProps {
  tasks: TaskRow[]
  viewer: BoardViewer
  raised?: boolean
  /** The divider above has already said that their machines are offline. */
  underDivider?: boolean
}

export function TaskCards({
  tasks,
  viewer: { me, offlineIds, hasAgents },
  raised,
  underDivider = false,
}: TaskCardsProps) {
  // With no tasks, not even the wrapper is drawn.
  if (tasks.length === 0) return null
  return (
    <div className="board-cards" data-raised={raised || undefined}>
      {tasks.map((task) => (
        <div key={task.taskId} className="board-place">
          <TaskCard task={{ ...task, runs: placeRuns(task.runs, offlineIds) }} me={me} underDivider={underDivider} />
          {hasAgents && task.closedAt === undefined && <GiveButton taskId={task.taskId} projectId={task.projectId} />}
        </div>
      ))}
    </div>
  )
}

/**
 * Its props are two ids, so memo's plain comparison is enough here. It stands next to the card and
 * not inside it, because the card is itself a button and HTML allows no button within another.
 */
const GiveButton = memo(function GiveButton(task: Pick<TaskRow, 'taskId' | 'projectId'>) {
  const { setDialog } = useShellDialogs()
  return (
    <IconButton
      small
      icon="send"
      label="Give to an agent"
      onClick={() => setDialog({ name: 'giveTask', ...task, toAgent: true })}
    />
  )
})

interface TaskCardProps {
  task: Omit<TaskRow, 'runs'> & { runs: PlacedRun[] }
  me: string
  underDivider: boolean
}

// The room sends a whole page anew when one task of it changes, so a card compares what it shows by value.
const TaskCard = memo(TaskCardView, sameValue)

/**
 * placeRuns builds new run objects on each render of the list, so comparing by identity would
 * redraw the card every time.
 */
function TaskCardView({ task, me, underDivider }: TaskCardProps) {
  const nav = useNav()
  const { taskId, title, owner, runs, keptRunId } = task
  return (
    <button
      type="button"
      className="board-card"
      data-closed={task.closedAt !== undefined || undefined}
      onClick={() => nav.openTask(taskId)}
    >
      <span className="board-card-title cut" title={title}>
        {title}
      </span>
      <TaskNote task={task} me={me} />
      {runs.length > 0 && <RunChips runs={runs} keptRunId={keptRunId} underDivider={underDivider} />}
      {owner.memberId !== me && (
        <span className="board-owner">
          <span aria-hidden>
            <Face who={owner} />
          </span>
          {owner.name}
        </span>
      )}
    </button>
  )
}
