import { Fragment } from 'react'
import { Button } from '../../components/Button'
import { StateIcon } from '../../components/StateIcon'
import { Tip } from '../../components/Tip'
import { RunState } from '../../components/work/RunState'
import type { Run } from '../../lib/room/records'
import { rowRun } from '../../lib/states'
import { isOnOfflineMachine } from '../../lib/work/work'
import type { InboxEntry } from './inboxLayout'
import { leadRun } from './rowRules'
import { useRowSetting } from './rowSetting'

interface RowEndProps {
  entry: InboxEntry
  /** The run whose approval can be answered here. */
  answerable: Run | undefined
}

/** A row's buttons, then its state. */
export function RowEnd({ entry, answerable }: RowEndProps) {
  const { actions } = useRowSetting()
  return (
    <div className="inbox-end">
      {entry.section === 'done' && (
        <Tip label="Settle (S)">
          <Button className="inbox-settle" variant="quiet" onClick={() => actions.settle(entry.row)}>
            Settle
          </Button>
        </Tip>
      )}
      {answerable && (
        // New buttons for a new prompt: neither a pending press nor the input focus may carry over to it.
        <Fragment key={`${answerable.runId}:${answerable.prompt?.promptId}`}>
          <Button variant="primary" onClick={() => actions.answer(answerable, 'allow')}>
            Allow
          </Button>
          <Button onClick={() => actions.answer(answerable, 'deny')}>Deny</Button>
        </Fragment>
      )}
      <InboxRowState entry={entry} />
    </div>
  )
}

function InboxRowState({ entry: { section, row } }: { entry: InboxEntry }) {
  const { viewer, clock } = useRowSetting()
  const run = rowRun(section, row.runs) ?? row.runs.find(({ state }) => state === row.state) ?? leadRun(row, viewer.me)
  if (!run) return <StateIcon state={row.state} withLabel />
  const machineOffline = isOnOfflineMachine(run, viewer.offline)
  const lastSeenAt = run.machine && viewer.seen.get(run.machine.machineId)
  return <RunState run={run} clock={clock} machineOffline={machineOffline} lastSeenAt={lastSeenAt} />
}
