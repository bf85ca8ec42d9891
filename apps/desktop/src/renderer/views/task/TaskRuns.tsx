import { api } from '@varlo/backend/api'
import { useMemo, useState } from 'react'
import { RunCard } from '../../components/work/RunCard'
import { type RunAgain, runAgain } from '../../components/work/StartRunDialog'
import { createRunCardClock } from '../../lib/react/useNow'
import type { Run, TaskDetail } from '../../lib/room/records'
import { useAct, useSession } from '../../lib/session'
import { isOnOfflineMachine } from '../../lib/work/work'
import { A2AChat } from './agentChat/A2AChat'
import { groupRuns } from './agentChat/runGroups'
import type { MachinePresence } from './taskWords'

interface TaskRunsProps {
  task: TaskDetail
  presence: MachinePresence
  onRunAgain: (from: RunAgain) => void
}

export function TaskRuns({ task, presence: { isChecking, offlineIds }, onRunAgain }: TaskRunsProps) {
  const { me } = useSession()
  const [clock] = useState(createRunCardClock)
  const keepRun = useAct(api.tasks.keepRun, { success: 'Run kept. Task closed.' })
  const { taskId, runs } = task
  const groups = useMemo(() => groupRuns(runs), [runs])
  const isOwner = task.owner.memberId === me.memberId
  const isOpen = task.closedAt === undefined

  function card(run: Run) {
    const from = isOpen && runAgain(run)
    return (
      <RunCard
        key={run.runId}
        run={run}
        me={me.memberId}
        clock={clock}
        machinePresencePending={isChecking && run.machine !== undefined}
        machineOffline={isOnOfflineMachine(run, offlineIds)}
        kept={run.runId === task.keptRunId}
        onKeep={isOwner && isOpen ? () => keepRun({ taskId, runId: run.runId }) : undefined}
        onRunAgain={from ? () => onRunAgain(from) : undefined}
      />
    )
  }

  return (
    <section className="task-part" aria-label="Runs">
      <header>
        <h2>Runs</h2>
        {groups.length > 1 && <span className="help">Compare runs side by side.</span>}
        {isChecking && (
          <span className="help" role="status">
            Checking machine status…
          </span>
        )}
      </header>
      {runs.length === 0 && (
        <p className="hush">No runs yet. Start one, or run several agents and keep the best result.</p>
      )}
      <div className="task-runs">
        {groups.map((group) =>
          group.kind === 'card' ? (
            card(group.run)
          ) : (
            <A2AChat
              key={group.runs[0]?.runId}
              runs={group.runs}
              clock={clock}
              kept={group.runs.some(({ runId }) => runId === task.keptRunId)}
              onKeep={isOwner && isOpen ? ({ runId }) => keepRun({ taskId, runId }) : undefined}
            />
          ),
        )}
      </div>
    </section>
  )
}
