import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { RunCard } from '../../components/work/RunCard'
import type { RunAgain } from '../../components/work/StartRunDialog'
import { createRunCardClock } from '../../lib/drawing/useNow'
import type { Run, TaskDetail } from '../../lib/room/records'
import { useAct, useSession } from '../../lib/session'
import { isOnOfflineMachine, ownerMayAnswer } from '../../lib/work/work'
import type { MachinePresence } from './taskWords'

interface TaskRunsProps {
  task: TaskDetail
  presence: MachinePresence
  onRunAgain: (from: RunAgain) => void
}

export function TaskRuns({ task, presence: { isChecking, offlineIds }, onRunAgain }: TaskRunsProps) {
  const { me, isAdmin } = useSession()
  const [clock] = useState(createRunCardClock)
  const keepRun = useAct(api.tasks.keepRun, { success: 'Run kept. Task closed.' })
  const { taskId, runs } = task
  const isOwner = task.owner.memberId === me.memberId
  const isOpen = task.closedAt === undefined

  function runAgain({ harness, machine, repo, terminalId, spaceId }: Run) {
    const via = terminalId ? 'terminal' : 'thread'
    return isOpen && !spaceId && machine
      ? () => onRunAgain({ harness, machineId: machine.machineId, repo, via })
      : undefined
  }

  return (
    <section className="task-part" aria-label="Runs">
      <header>
        <h2>Runs</h2>
        {runs.length > 1 && <span className="help">Compare runs side by side.</span>}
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
        {runs.map((run) => (
          <RunCard
            key={run.runId}
            run={run}
            me={me.memberId}
            clock={clock}
            machinePresencePending={isChecking && run.machine !== undefined}
            machineOffline={isOnOfflineMachine(run, offlineIds)}
            kept={run.runId === task.keptRunId}
            canAnswer={isAdmin || (isOwner && ownerMayAnswer(run, me.memberId)) || run.driver?.memberId === me.memberId}
            onKeep={isOwner && isOpen ? () => keepRun({ taskId, runId: run.runId }) : undefined}
            onRunAgain={runAgain(run)}
          />
        ))}
      </div>
    </section>
  )
}
