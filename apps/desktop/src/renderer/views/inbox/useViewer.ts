import { useMemo } from 'react'
import { useSteadyValue } from '../../lib/react/useSteady'
import type { Machine } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { lastSeen, offlineMachines } from '../../lib/work/work'
import type { Viewer } from './rowRules'

/** Every row reads it, so it stays the same while machines change in ways that no row shows, such as in free slots. */
export function useViewer(machines: Machine[] | undefined): Viewer {
  const { me } = useSession()
  const gone = useSteadyValue(machines?.filter(({ online }) => !online))
  return useMemo(() => ({ me: me.memberId, offline: offlineMachines(gone), seen: lastSeen(gone) }), [me.memberId, gone])
}
