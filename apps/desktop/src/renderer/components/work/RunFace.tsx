import type { Run } from '../../lib/room/records'
import { agentOf } from '../../lib/work/work'
import { Face, HarnessMark } from '../Faces'

interface RunFaceProps {
  run: Pick<Run, 'harness' | 'state' | 'driver' | 'given' | 'a2a'>
  size?: number
  /** For a run whose state isn't known to hold. */
  idle?: boolean
}

/** The agent behind a run, else its harness's character. */
export function RunFace({ run, size, idle }: RunFaceProps) {
  const { harness, state } = run
  const agent = agentOf(run)
  const shown = idle ? 'idle' : state === 'unknown' ? 'working' : state
  if (agent) return <Face who={agent} state={shown} size={size} />
  return <HarnessMark harness={harness} state={shown} size={size} />
}
