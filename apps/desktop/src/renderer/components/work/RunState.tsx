import type { RunCardClock } from '../../lib/react/useNow'
import { showRun, type WordedRun } from '../../lib/states'
import { StateChip } from '../StateIcon'
import { useClockText } from './useClockText'

interface RunStateProps {
  run: WordedRun
  clock: RunCardClock
  machineOffline?: boolean
  lastSeenAt?: number
  className?: string
}

/** A run's icon, word and time, kept current by its view's clock. */
export function RunState({ run, clock, machineOffline, lastSeenAt, className }: RunStateProps) {
  const shownAt = (now: number) => showRun(run, now, machineOffline, lastSeenAt)
  const time = useClockText(clock, (now) => shownAt(now).time)
  return <StateChip shown={{ ...shownAt(0), time }} className={className} />
}
