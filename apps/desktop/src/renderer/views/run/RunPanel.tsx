import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { isFinished } from '@varlo/protocol/runStates'
import { useState } from 'react'
import { Button } from '../../components/Button'
import { DrawerBody } from '../../components/Drawer'
import { Empty } from '../../components/Empty'
import { IconButton } from '../../components/IconButton'
import { Notice } from '../../components/Notice'
import { TitleRow } from '../../components/TitleRow'
import { JoinedNote } from '../../components/work/JoinedNote'
import { StopButton } from '../../components/work/StopButton'
import { T3PairingNote } from '../../components/work/T3PairingNote'
import { useNav } from '../../lib/navigation/nav'
import { createRunCardClock } from '../../lib/react/useNow'
import type { Run } from '../../lib/room/records'
import { useZozuQuery } from '../../lib/session'
import { failText, stopStatusDetail } from '../../lib/states'
import { runTitle } from '../../lib/words/format'
import {
  hasReadableThread,
  isOnOfflineMachine,
  isStopPending,
  offlineMachines,
  previewTerminal,
} from '../../lib/work/work'
import { AgentRunDetails } from './AgentRunDetails'
import { RunFacts } from './RunFacts'
import { RunFiling } from './RunFiling'
import { RunMessages } from './RunMessages'
import { RunQuestion } from './RunQuestion'
import './run.css'

/** The drawer of a run that has no task or terminal to open in its place. */
export function RunPanel({ runId, onClose }: { runId: Id<'runs'>; onClose: () => void }) {
  const run = useZozuQuery(api.runs.get, { runId })
  const title = run ? runTitle(run) : 'Run'
  return (
    <>
      <TitleRow ruled title={<span title={title}>{title}</span>}>
        <IconButton icon="close" label="Close run" onClick={onClose} />
      </TitleRow>
      {run &&
        ((run.a2a ?? run.given) ? (
          <AgentRunDetails run={run} onClose={onClose} />
        ) : (
          <RunDetails run={run} onClose={onClose} />
        ))}
      {run === null && <Empty>This run is gone, or isn't yours to see.</Empty>}
    </>
  )
}

function RunDetails({ run, onClose }: { run: Run; onClose: () => void }) {
  const [clock] = useState(createRunCardClock)
  const finished = isFinished(run)
  const machines = useZozuQuery(api.machines.linked, run.machine && (!finished || run.threadRef) ? {} : 'skip')
  const machineOffline = isOnOfflineMachine(run, offlineMachines(machines))
  const machinePresencePending = run.machine !== undefined && !machines
  const live = useZozuQuery(api.runs.live, couldBeLive(run) ? { runId: run.runId } : 'skip')?.[0]
  const failure = run.state === 'failed' && failText(run.failReason)
  const threadsMachine = run.threadRef
    ? machines?.find(({ machineId }) => machineId === run.machine?.machineId)
    : undefined
  const stopDetail = stopStatusDetail(run)
  const mayStop = !finished && !machinePresencePending && !isStopPending(run)

  return (
    <DrawerBody className="run-drawer">
      <RunFacts run={run} label={live?.label} clock={clock} machineOffline={machineOffline} />
      <RunQuestion run={run} clock={clock} {...{ machineOffline, machinePresencePending }} />
      {failure && <Notice tone="failed">{failure}</Notice>}
      {stopDetail && <p className="help">{stopDetail}</p>}
      {run.joined && <JoinedNote finished={finished} />}
      {threadsMachine && (
        <T3PairingNote
          status={threadsMachine.t3}
          machineName={threadsMachine.name}
          now={clock.read()}
          onlyNeedsYou
          withChip
        />
      )}
      <PlacesToOpen run={run} />
      {live && <RunMessages run={live} clock={clock} />}
      <RunFiling run={run} onFiled={onClose}>
        {mayStop && <StopButton run={run} machineOffline={machineOffline} variant="quiet" flush="end" />}
      </RunFiling>
    </DrawerBody>
  )
}

function couldBeLive(run: Run): boolean {
  if (!run.driver || isStopPending(run) || run.state === 'stopped') return false
  return run.joined ? run.endedAt === undefined : (run.terminalId ?? run.threadRef) !== undefined
}

function PlacesToOpen({ run }: { run: Run }) {
  const nav = useNav()
  const terminalId = previewTerminal(run)
  const { taskId } = run
  const hasThread = hasReadableThread(run)
  if (!terminalId && !taskId && !hasThread) return null
  return (
    <div className="run-drawer-acts">
      {hasThread && (
        <Button variant="primary" onClick={() => nav.openThread(run.runId)}>
          Open thread
        </Button>
      )}
      {terminalId && (
        <Button icon="terminal" onClick={() => nav.openTerminal(terminalId)}>
          Open terminal
        </Button>
      )}
      {taskId && (
        <Button icon="board" onClick={() => nav.openTask(taskId)}>
          Open task
        </Button>
      )}
    </div>
  )
}
