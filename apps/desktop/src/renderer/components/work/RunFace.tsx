import type { Run } from '../../lib/room/records'
import { Face, HarnessMark } from '../Faces'

interface RunFaceProps {
  run: Pick<Run, 'harness' | 'state' | 'driver'>
  size?: number
  /** For a run whose state isn't known to hold. */
  idle?: boolean
}

/** The agent that drives a run, else its harness's character. */
export function RunFace({ run: { harness, state, driver }, size, idle }: RunFaceProps) {
  const shown = idle ? 'idle' : state === 'unknown' ? 'working' : state
  if (driver?.kind === 'agent') return <Face who={driver} state={shown} size={size} />
  return <HarnessMark harness={harness} state={shown} size={size} />
}
