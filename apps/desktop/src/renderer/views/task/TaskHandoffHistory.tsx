import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { Fold } from '../../components/Fold'
import { TimeText } from '../../components/TimeText'
import { useSoftZozuQuery } from '../../lib/session'

const HANDOFF_LIMIT = 30

const HANDOFF_WORDS = new Map([
  ['task.queued', 'Queued for a machine'],
  ['task.unqueued', 'Removed from the queue'],
  ['task.queue_started', 'Run launch requested'],
  ['task.run_kept', 'Task closed, run kept'],
])

export function TaskHandoffHistory({ taskId }: { taskId: Id<'tasks'> }) {
  return (
    <Fold className="task-history" label="Task handoff history">
      <div className="task-handoffs">
        <HandoffEntries taskId={taskId} />
        <p className="help">Showing up to {HANDOFF_LIMIT} recent activity entries.</p>
      </div>
    </Fold>
  )
}

function HandoffEntries({ taskId }: { taskId: Id<'tasks'> }) {
  const entries = useSoftZozuQuery(api.activity.list, { target: taskId, limit: HANDOFF_LIMIT }, null)
  if (entries === null) return <p role="status">Couldn't load handoff history.</p>
  if (!entries) return <p role="status">Loading handoff history…</p>
  const handoffs = entries.filter(({ action }) => HANDOFF_WORDS.has(action))
  if (handoffs.length === 0) return <p>No recent handoff events.</p>
  return (
    <ul aria-label="Recent handoffs">
      {handoffs.map(({ at, action }, index) => (
        <li key={index}>
          <span className="hush">
            <TimeText at={at} />
          </span>{' '}
          <span>{HANDOFF_WORDS.get(action)}</span>
        </li>
      ))}
    </ul>
  )
}
