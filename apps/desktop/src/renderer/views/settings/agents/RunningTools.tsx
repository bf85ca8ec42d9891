import { api } from '@varlo/backend/api'
import { HarnessMark } from '../../../components/Faces'
import { StateIcon } from '../../../components/StateIcon'
import { useNow } from '../../../lib/react/useNow'
import { useZozuQuery } from '../../../lib/session'
import { clock, harnessLabel } from '../../../lib/words/format'
import { Setting } from '../pieces/Setting'

/** They are no members, but the Roster shows them while they run, so people look for them here. */
export function RunningTools() {
  const tools = useZozuQuery(api.teams.roster, {})?.filter((entry) => entry.kind === 'harness')
  if (!tools?.length) return null
  return (
    <Setting label="Running coding tools" note="Shown in the Roster while active on a linked machine.">
      {tools.map(({ name, state, line }) => (
        <p key={name} className="agents-tool">
          <HarnessMark harness={name} state={state} size={28} />
          <b>{harnessLabel(name)}</b>
          {state !== 'idle' && <StateIcon state={state} withLabel />}
          {state === 'working' && <WorkingTime harness={name} />}
          {line && <span className="hush cut">{line}</span>}
        </p>
      ))}
    </Setting>
  )
}

function WorkingTime({ harness }: { harness: string }) {
  const now = useNow()
  const working = useZozuQuery(api.runs.live, {})?.filter((run) => run.harness === harness && run.state === 'working')
  const since = Math.min(now, ...(working ?? []).map(({ startedAt }) => startedAt))
  return <span className="digits soft">{clock(since, now)}</span>
}
