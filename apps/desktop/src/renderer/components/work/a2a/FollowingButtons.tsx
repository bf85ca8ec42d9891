import { api } from '@varlo/backend/api'
import type { A2aRunRecord, WholeRun } from '../../../lib/room/records'
import { useAct } from '../../../lib/session'
import { Button } from '../../Button'
import { Tip } from '../../Tip'

interface FollowingButtonsProps {
  run: Pick<WholeRun, 'runId' | 'mayStop' | 'canReply'>
  a2a: A2aRunRecord
  small?: boolean
}

/** The two ways out of a run that the room follows, each for those who may take it. */
export function FollowingButtons({ run: { runId, mayStop, canReply }, a2a, small }: FollowingButtonsProps) {
  const stop = useAct(api.runs.stop, { success: 'Stop requested' })
  const detach = useAct(api.runs.detach, { success: 'Stopped following' })
  if (!a2a.following) return null
  const isOpenToStop =
    a2a.canCancel !== 'unsupported' && !['pending', 'sent', 'unsupported'].includes(a2a.cancel?.status ?? '')
  return (
    <>
      {mayStop && isOpenToStop && (
        <Button variant="danger" small={small} onClick={() => stop({ runId })}>
          Request stop
        </Button>
      )}
      {canReply && (
        <Tip label="Stop following this run. The agent may keep working on it.">
          <Button variant="quiet" small={small} onClick={() => detach({ runId })}>
            Stop following
          </Button>
        </Tip>
      )}
    </>
  )
}
