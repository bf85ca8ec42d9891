import { api } from '@varlo/backend/api'
import { Button } from '../../../components/Button'
import { StateIcon } from '../../../components/StateIcon'
import { RunFace } from '../../../components/work/RunFace'
import { useNav } from '../../../lib/navigation/nav'
import type { Run } from '../../../lib/room/records'
import { useSoftZozuQuery } from '../../../lib/session'
import { showRun } from '../../../lib/states'
import { runLabel, runTitle } from '../../../lib/words/format'

/** Work that a message says was started. */
export function StartedRun({ runId }: Pick<Run, 'runId'>) {
  const nav = useNav()
  const run = useSoftZozuQuery(api.runs.get, { runId })
  if (!run) return null
  const { icon, glyph, label } = showRun(run, 0)
  return (
    <div className="vell-run">
      <p className="small hush cut">
        {whatStarted(run)}: <b>{runTitle(run)}</b>
      </p>
      <div className="vell-card">
        <p className="small hush">
          <RunFace run={run} size={16} />
          <span className="cut">{run.machine ? `${runLabel(run)} on ${run.machine.name}` : runLabel(run)}</span>
        </p>
        <b className="cut">{runTitle(run)}</b>
        <footer>
          <StateIcon state={icon} glyph={glyph} label={label} withLabel />
          <Button small onClick={() => (run.threadRef ? nav.openThread(runId) : nav.openRun(run))}>
            {run.threadRef ? 'Open thread' : 'Open'}
          </Button>
        </footer>
      </div>
    </div>
  )
}

function whatStarted({ harness, threadRef }: Run): string {
  if (harness === 'agent' || harness === 'a2a') return 'Gave it to an agent'
  return threadRef ? 'Started a thread' : 'Started a run'
}
