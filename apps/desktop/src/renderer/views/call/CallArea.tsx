import { memo } from 'react'
import { Button } from '../../components/Button'
import { Tip } from '../../components/Tip'
import { useCall, useLiveCalls } from '../../lib/call/callContext'
import { useJoinCall } from '../../lib/call/useJoinCall'
import type { ChannelId } from '../../lib/room/records'
import { onDemand } from '../onDemand'

const LiveCallArea = onDemand(async () => (await import('./CallBar')).LiveCallArea)

export interface CallAreaProps {
  channelId: ChannelId
  /** False while something else fills the channel. The sidebar's dock then has the controls. */
  controls?: boolean
  /** Takes the focus from a button that is about to go. */
  onFocusLost: () => void
}

/** A channel's live call: its bar, and the stage for those who are in it. Both stand in the channel's column. */
export const CallArea = memo(function CallArea(props: CallAreaProps) {
  const call = useLiveCalls()?.find(({ channelId }) => channelId === props.channelId)
  return call && <LiveCallArea {...props} call={call} />
})

/** Joining a channel that has no call starts one. Where there is one, its bar has the button. */
export function CallHeaderActions({ channelId, onFocusLost }: CallAreaProps) {
  const { status } = useCall()
  const join = useJoinCall()
  if (useLiveCalls()?.some((call) => call.channelId === channelId)) return null

  function start() {
    onFocusLost()
    void join(channelId)
  }

  return (
    <Tip label="Join call">
      <Button variant="quiet" icon="volume" disabled={status === 'joining'} onClick={start}>
        Join call
      </Button>
    </Tip>
  )
}
