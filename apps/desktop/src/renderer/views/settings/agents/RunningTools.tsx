/*
 * Lists the coding tools now on the roster, each with its state, and for a working one the time it
 * has been at it. The roster decides which tools appear; the live runs are asked for separately,
 * and just while a tool is working.
 */
import { api } from '@varlo/backend/api'
import { HarnessMark } from '../../../components/Faces'
import { StateIcon } from '../../../components/StateIcon'
import { useNow } from '../../../lib/react/useNow'
import type { RosterEntry } from '../../../lib/room/records'
import { useZozuQuery } from '../../../lib/session'
import { LIVE_LABEL } from '../../../lib/states'
import { clock, harnessLabel } from '../../../lib/words/format'
import { stateWord } from '../../sidebar/rosterWords'
import { Setting } from '../pieces/Setting'

/** They are no members, but the Roster shows them while they run, so people look for them here. */
export function RunningTools() {
  // Gives undefined while loading and an empty list when no tool runs; in both cases the whole
  // setting is left out.
  const tools = useZozuQuery(api.teams.roster, {})?.filter((entry) => entry.kind === 'harness')
  if (!tools?.length) return null
  return (
    <Setting label="Running coding tools" note="Shown in the Roster while active on a linked machine.">
      {tools.map((tool) => (
        <Tool key={tool.name} tool={tool} />
      ))}
    </Setting>
  )
}

function Tool({ tool }: { tool: RosterEntry & { kind: 'harness' } }) {
  const { name, state, line } = tool
  const word = stateWord(tool)
  return (
    <p className="agents-tool">
      <HarnessMark harness={name} state={state} size={28} />
      <b>{harnessLabel(name)}</b>
      {state !== 'idle' && (
        <StateIcon state={state} label={word} glyph={word === LIVE_LABEL ? 'live' : undefined} withLabel />
      )}
      {state === 'working' && <WorkingTime harness={name} />}
      {line && <span className="hush cut">{line}</span>}
    </p>
  )
}

function WorkingTime({ harness }: { harness: string }) {
  const now = useNow()
  const working = useZozuQuery(api.runs.live, {})?.filter((run) => run.harness === harness && run.state === 'working')
  // Counts from the earliest working run: starts at 40,000 and 70,000 with now at 100,000 give
  // 60,000 ms. Including now makes the time zero while there are no runs, and keeps a start ahead
  // of this clock from giving a negative time.
  const since = Math.min(now, ...(working ?? []).map(({ startedAt }) => startedAt))
  return <span className="digits soft">{clock(since, now)}</span>
}
