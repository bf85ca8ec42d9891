import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Empty } from '../../components/Empty'
import { TitleRow } from '../../components/TitleRow'
import { FileRunDialog } from '../../components/work/FileRunDialog'
import { createRunCardClock } from '../../lib/react/useNow'
import type { UnfiledRun } from '../../lib/room/records'
import { useZozuQuery } from '../../lib/session'
import { isOnOfflineMachine, offlineMachines } from '../../lib/work/work'
import { UnfiledRow } from './UnfiledRow'
import './unfiled.css'

export function Unfiled() {
  const runs = useZozuQuery(api.runs.unfiled, {})
  const offlineIds = offlineMachines(useZozuQuery(api.machines.linked, {}))
  const [clock] = useState(createRunCardClock)
  const [filing, setFiling] = useState<UnfiledRun>()
  return (
    <>
      <TitleRow title="Unfiled" beside={<span className="hush cut">Runs not linked to a task yet.</span>} />
      {runs?.length === 0 ? (
        <Empty>All runs belong to a task. Unlinked threads appear here.</Empty>
      ) : (
        <div className="unfiled">
          <ul aria-label="Unfiled runs">
            {runs?.map((run) => (
              <UnfiledRow
                key={run.runId}
                run={run}
                clock={clock}
                machineOffline={isOnOfflineMachine(run, offlineIds)}
                onFile={() => setFiling(run)}
              />
            ))}
          </ul>
        </div>
      )}
      {filing && <FileRunDialog run={filing} onClose={() => setFiling(undefined)} />}
    </>
  )
}
