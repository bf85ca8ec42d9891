import { useMemo } from 'react'
import { useSteadyValue } from '../../lib/react/useSteady'
import type { LinkedMachine } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { lastSeen, offlineMachines } from '../../lib/work/work'
import type { Viewer } from './rowRules'

/** Every row reads it, so it stays the same while machines change in ways that no row shows, such as in their limits. */
export function useViewer(machines: LinkedMachine[] | undefined): Viewer {
  const { me } = useSession()
  const gone = useSteadyValue(machines?.filter(({ online }) => !online))
  return useMemo(() => ({ me: me.memberId, offline: offlineMachines(gone), seen: lastSeen(gone) }), [me.memberId, gone])
}
