import { type MouseEvent, useRef } from 'react'
import { Button } from '../../components/Button'
import { Icon } from '../../components/Icon'
import { Tip } from '../../components/Tip'
import { useCall } from '../../lib/call/callContext'
import { useStageBar } from '../../lib/call/layout/stageBars'
import { useCallLayout } from '../../lib/call/layout/stageLayout'
import { useJoinCall } from '../../lib/call/useJoinCall'
import type { LiveCall } from '../../lib/room/records'
import type { CallAreaProps } from './CallArea'
import { CallClock } from './CallClock'
import { LeaveButton, MuteToggle, ShareToggle } from './controls/CallControls'
import { CallMenu } from './controls/CallMenu'
import { CallSettings, useCallPanel } from './controls/CallSettings'
import { noteTakersLine } from './controls/callWords'
import { CallWho } from './people/CallMembers'
import { CallStage, StageToggle } from './stage/CallStage'
import { PillHandle } from './stage/PillHandle'
import './call.css'

type CallBarProps = CallAreaProps & { call: LiveCall }

export function LiveCallArea({ controls = true, ...props }: CallBarProps) {
  const isHere = useCall().channelId === props.channelId
  return (
    <>
      {controls && <CallBar {...props} />}
      {isHere && <CallStage call={props.call} />}
    </>
  )
}

function CallBar({ call, channelId, onFocusLost }: CallBarProps) {
  const own = useCall()
  const { pill } = useCallLayout()
  const join = useJoinCall()
  const bar = useRef<HTMLElement>(null)
  // By the channel: while the session joins again it has no call's id, and its Leave must stay where it is.
  const isHere = own.channelId === channelId
  const hasStage = isHere && own.tiles.some(({ camera, screen }) => camera || screen)
  const noteTakers = noteTakersLine(call)
  useStageBar(isHere)

  function joinHere({ currentTarget: button }: MouseEvent) {
    if (document.activeElement === button) onFocusLost()
    void join(channelId)
  }

  return (
    <section
      className="call-bar"
      data-beside-writing
      aria-label="Call"
      ref={bar}
      data-bottom={(hasStage && pill === 'bottom') || undefined}
    >
      {hasStage && <PillHandle bar={bar} />}
      <CallWho call={call} here={isHere} />
      {isHere && own.status !== 'connected' ? (
        <span className="hush" role="status">
          {own.status === 'joining' ? 'Joining' : 'Reconnecting'}
        </span>
      ) : (
        <CallClock startedAt={call.startedAt} />
      )}
      {noteTakers && (
        <span className="call-notes" role="img" aria-label={noteTakers} title={noteTakers}>
          <Icon name="transcript" />
          <span className="cut">Taking notes</span>
        </span>
      )}
      {isHere ? (
        <CallBarControls call={call} hasStage={hasStage} onLeave={onFocusLost} />
      ) : (
        <Tip label="Join call">
          <Button variant="primary" aria-label="Join call" disabled={own.status === 'joining'} onClick={joinHere}>
            Join
          </Button>
        </Tip>
      )}
    </section>
  )
}

function CallBarControls({ call, hasStage, onLeave }: { call: LiveCall; hasStage: boolean; onLeave: () => void }) {
  const panel = useCallPanel()
  const group = useRef<HTMLDivElement>(null)
  return (
    <div className="call-controls" ref={group}>
      <MuteToggle />
      <ShareToggle />
      {hasStage && <StageToggle channelId={call.channelId} />}
      <CallMenu call={call} onOpenPanel={panel.show} />
      <LeaveButton onLeave={onLeave} />
      <CallSettings panel={panel} anchor={group.current} />
    </div>
  )
}
