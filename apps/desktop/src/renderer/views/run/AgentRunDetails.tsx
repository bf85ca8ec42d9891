/*
 * Fills the run drawer for an outside agent's run, in up to three parts between the facts and the
 * filing. A given run shows its chat, plus a way to its task if it has one. A run with a2a data
 * that isn't private shows its question, details and actions. One clock is shared by the parts
 * that take it, and filing the run closes the drawer.
 */
import { useState } from 'react'
import { Button } from '../../components/Button'
import { DrawerBody } from '../../components/Drawer'
import { A2ARunActions } from '../../components/work/a2a/A2ARunActions'
import { A2ARunDetails } from '../../components/work/a2a/A2ARunDetails'
import { useNav } from '../../lib/navigation/nav'
import { createRunCardClock, useNow } from '../../lib/react/useNow'
import type { WholeRun } from '../../lib/room/records'
import { A2AChat } from '../task/agentChat/A2AChat'
import { givenAsA2A } from '../task/agentChat/runGroups'
import { RunFacts } from './RunFacts'
import { RunFiling } from './RunFiling'
import { RunQuestion } from './RunQuestion'

/** The drawer's body for a run of an outside agent. A given run without a task has no other place to be read. */
export function AgentRunDetails({ run, onClose }: { run: WholeRun; onClose: () => void }) {
  const nav = useNav()
  // Passing the function itself makes React call it on the first render alone, so the clock stays
  // the same one while the drawer is open.
  const [clock] = useState(createRunCardClock)
  const now = useNow()
  const { given, taskId } = run
  return (
    <DrawerBody className="run-drawer">
      <RunFacts run={run} label={undefined} clock={clock} machineOffline={false} />
      {given && <A2AChat runs={[givenAsA2A(run, given)]} clock={clock} kept={false} />}
      {given && taskId && (
        <div className="run-drawer-acts">
          <Button icon="board" onClick={() => nav.openTask(taskId)}>
            Open task
          </Button>
        </div>
      )}
      {run.a2a && !run.private && (
        <>
          <RunQuestion run={run} clock={clock} machineOffline={false} machinePresencePending={false} />
          <A2ARunDetails run={run} now={now} />
          <A2ARunActions
            run={run}
            onOpenRun={(runId) => nav.openRun({ runId })}
            onOpenPlace={(place) => nav.go({ name: 'channel', ...place })}
          />
        </>
      )}
      <RunFiling run={run} onFiled={onClose} />
    </DrawerBody>
  )
}
