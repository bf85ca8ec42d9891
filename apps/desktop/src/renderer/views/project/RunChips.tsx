/*
 * Draws the row of run chips on a task's card. The runs that cardRules folds leave the row and
 * become one count at its end, while the others keep their order and get a chip each. What a chip
 * says rests on the isChecking and isAway flags that placeRuns has set.
 */
import type { Id } from '@varlo/backend/dataModel'
import { Icon } from '../../components/Icon'
import { StateIcon } from '../../components/StateIcon'
import { RunFace } from '../../components/work/RunFace'
import { STATE_META, showRun } from '../../lib/states'
import { counted, runLabel } from '../../lib/words/format'
import { agentOf, isStopPending } from '../../lib/work/work'
import { CHECKING, foldedRuns, type PlacedRun } from './cardRules'

interface RunChipsProps {
  runs: PlacedRun[]
  keptRunId: Id<'runs'> | undefined
  underDivider: boolean
}

export function RunChips({ runs, keptRunId, underDivider }: RunChipsProps) {
  const folded = foldedRuns(runs, keptRunId)
  return (
    <span className="board-runs">
      {runs
        .filter((run) => !folded.includes(run))
        .map((run) => (
          <RunChip key={run.runId} run={run} isKept={run.runId === keptRunId} underDivider={underDivider} />
        ))}
      {folded.length > 0 && (
        <span className="board-run" title={counted(folded.length, 'stopped run')}>
          <Icon name="stop" />+{folded.length} stopped
        </span>
      )}
    </span>
  )
}

function RunChip({ run, isKept, underDivider }: { run: PlacedRun; isKept: boolean; underDivider: boolean }) {
  const { isChecking, isAway, state, machine } = run
  // While the machine is being checked, the reported state may be out of date, so the chip claims
  // none.
  const shown = isChecking ? { label: CHECKING, glyph: undefined } : showRun(run, 0, isAway)
  const hint = `${runLabel(run)}${machine ? ` on ${machine.name}` : ''}: ${shown.label}${isKept ? ', kept' : ''}`
  // On an offline machine a state keeps its shape and loses its colour.
  const glyph = shown.glyph === 'live' ? 'live' : isAway ? STATE_META[state].icon : undefined
  // React would write data-kept="false" for false; undefined leaves the attribute out.
  return (
    <span className="board-run" title={hint} data-kept={isKept || undefined}>
      <span aria-hidden>
        <RunFace run={run} size={18} idle={isChecking} />
      </span>
      <StateIcon
        state={isChecking || isAway || isStopPending(run) ? 'unknown' : state}
        glyph={glyph}
        label={shown.label}
        still
      />
      {agentOf(run)?.name ?? runLabel(run)}
      {isAway && !underDivider && <StateIcon state="unknown" glyph="offline" label="Machine offline" />}
    </span>
  )
}
