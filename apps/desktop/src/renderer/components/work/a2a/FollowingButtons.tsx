import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import type { A2aRunRecord } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'
import { Button } from '../../Button'
import { Tip } from '../../Tip'

/** The two ways out of a run that the room follows. */
export function FollowingButtons({ runId, a2a, small }: { runId: Id<'runs'>; a2a: A2aRunRecord; small?: boolean }) {
  const stop = useAct(api.runs.stop, { success: 'Stop requested' })
  const detach = useAct(api.runs.detach, { success: 'Stopped following' })
  if (!a2a.following) return null
  const mayAsk =
    a2a.canCancel !== 'unsupported' && !['pending', 'sent', 'unsupported'].includes(a2a.cancel?.status ?? '')
  return (
    <>
      {mayAsk && (
        <Button variant="danger" small={small} onClick={() => stop({ runId })}>
          Request stop
        </Button>
      )}
      <Tip label="Stop following this run. The agent may keep working on it.">
        <Button variant="quiet" small={small} onClick={() => detach({ runId })}>
          Stop following
        </Button>
      </Tip>
    </>
  )
}
