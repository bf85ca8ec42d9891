import { useMemo } from 'react'
import type { Machine } from '../../lib/records'
import { useSession } from '../../lib/session'
import { lastSeen, offlineMachines } from '../../lib/work'
import type { Viewer } from './rowRules'

/** Every row reads it, so it stays the same while machines change in ways that no row shows, such as in free slots. */
export function useViewer(machines: Machine[] | undefined): Viewer {
  const { me, isAdmin } = useSession()
  const gone = machines?.filter(({ online }) => !online)
  const goneText = JSON.stringify(gone)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list is a new one at every drawing; only its text tells a change
  return useMemo(
    () => ({ me: me.memberId, isAdmin, offline: offlineMachines(gone), seen: lastSeen(gone) }),
    [me.memberId, isAdmin, goneText],
  )
}
