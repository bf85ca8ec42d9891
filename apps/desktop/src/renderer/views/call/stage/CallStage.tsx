import { type CSSProperties, useState } from 'react'
import { flushSync } from 'react-dom'
import { Button } from '../../../components/Button'
import { IconButton } from '../../../components/IconButton'
import { Tip } from '../../../components/Tip'
import { useCall } from '../../../lib/call/callContext'
import { FLOAT_MIN, STRIP_MIN } from '../../../lib/call/layout/floating'
import {
  setStageMinimized,
  updateCallLayout,
  useCallLayout,
  useStageMinimized,
} from '../../../lib/call/layout/stageLayout'
import { pressedByMouse } from '../../../lib/navigation/keepWriting'
import { useSteadyHandlers } from '../../../lib/react/useSteady'
import type { ChannelId, LiveCall } from '../../../lib/room/records'
import { CameraTile } from './CameraTile'
import { Floating } from './Floating'
import { ScreenTile } from './ScreenTile'
import { type CameraPicture, type ScreenPicture, stageTiles, withinLimit } from './stageTiles'
import { useCameraOrder } from './useCameraOrder'
import './stage.css'

const COMPACT_ABOVE = 6

/** The pictures of the own call: shared screens largest, then each camera that is on. */
export function CallStage({ call: { channelId, participants } }: { call: LiveCall }) {
  const { tiles, speaking } = useCall()
  const layout = useCallLayout()
  const isMinimized = useStageMinimized(channelId)
  const [expandedJoin, setExpandedJoin] = useState<string>()
  const { floating, screens, pinnedScreen, pinnedCamera, cameras } = stageTiles(tiles, participants, layout)
  const { order, draggedId, press, step } = useCameraOrder(cameras.map(({ who }) => who.memberId))
  const { shown, leftOut } = withinLimit(order.flatMap((id) => cameras.filter(({ who }) => who.memberId === id)))
  const pinned = pinnedScreen ?? pinnedCamera
  const expanded = screens.find(({ tile }) => tile.join === expandedJoin)

  const actions = useSteadyHandlers({
    press,
    step,
    togglePin(key: string) {
      updateCallLayout({ pinned: key === pinned?.key ? null : key })
      setStageMinimized(channelId, false)
    },
  })

  function pop(screen: ScreenPicture) {
    const { join } = screen.tile
    flushSync(() => {
      updateCallLayout({ popped: screen === floating ? null : join, ...(screen === pinned && { pinned: null }) })
      setExpandedJoin(undefined)
    })
    if (!pressedByMouse()) document.querySelector<HTMLElement>(`[data-pop="${join}"]`)?.focus()
  }

  const screenTile = (form: 'stage' | 'strip' | 'float') => (screen: ScreenPicture) => (
    <ScreenTile
      key={screen.key}
      {...{ screen, form }}
      pinning={{ isPinned: screen === pinned, onPin: () => actions.togglePin(screen.key) }}
      expanded={screen === expanded}
      onExpand={() => setExpandedJoin(screen === expanded ? undefined : screen.tile.join)}
      onPop={() => pop(screen)}
    />
  )
  const cameraTile =
    (form: 'stage' | 'strip' | 'big') =>
    ({ key, who, track, tile: { join, isLocal, isLost } }: CameraPicture) => {
      const index = order.indexOf(who.memberId)
      return (
        <CameraTile
          key={key}
          {...{ who, join, isLocal, isLost, track, form, actions }}
          isPinned={key === pinned?.key}
          isSpeaking={speaking.has(who.memberId)}
          isDragged={draggedId === who.memberId}
          sharesScreen={tiles.some(({ identity, screen }) => identity === who.memberId && screen)}
          mayGoLeft={index > 0}
          mayGoRight={index >= 0 && index < order.length - 1}
        />
      )
    }
  const more = leftOut.length > 0 && (
    <div className="tile" data-more title={leftOut.map(({ who }) => who.name).join(', ')}>
      +{leftOut.length}
    </div>
  )

  function drawStage() {
    if (!pinned && screens.length === 0 && cameras.length === 0) return null
    if (isMinimized) {
      return (
        <Floating
          docked
          kind="strip"
          value={layout.strip}
          onChange={(strip) => updateCallLayout({ strip })}
          min={STRIP_MIN}
          region="Call stage, minimized"
          moveLabel="Move the call strip"
          resizeLabel="Resize the call strip"
        >
          <div className="stage-tiles">
            {pinnedCamera && cameraTile('strip')(pinnedCamera)}
            {screens.map(screenTile('strip'))}
            {shown.map(cameraTile('strip'))}
            {more}
          </div>
          <Tip label="Show the stage">
            <Button small variant="quiet" icon="chevron-down" onClick={() => showStage(channelId)}>
              Show
            </Button>
          </Tip>
        </Floating>
      )
    }
    const large = pinnedCamera
      ? [cameraTile('big')(pinnedCamera)]
      : (pinnedScreen ? [pinnedScreen] : screens).map(screenTile('stage'))
    const smallScreens = pinned ? screens.filter((screen) => screen !== pinned) : []
    return (
      <section
        className="stage"
        data-beside-writing
        aria-label="Call stage"
        data-layout={large.length > 0 ? 'focused' : cameras.length > COMPACT_ABOVE ? 'compact' : 'grid'}
        data-expanded={expanded && ''}
      >
        {large.length > 0 && <div className="stage-large">{large}</div>}
        {smallScreens.length + shown.length > 0 && (
          <div className="stage-tiles" style={{ '--columns': columnsFor(shown.length) } as CSSProperties}>
            {smallScreens.map(screenTile('strip'))}
            {shown.map(cameraTile('stage'))}
            {more}
          </div>
        )}
      </section>
    )
  }

  return (
    <>
      {drawStage()}
      {floating && (
        <Floating
          kind="screen"
          value={layout.screen}
          onChange={(screen) => updateCallLayout({ screen })}
          min={FLOAT_MIN}
          moveLabel="Move the screen"
          resizeLabel="Resize the screen"
        >
          {screenTile('float')(floating)}
        </Floating>
      )}
    </>
  )
}

/** From four cameras on, two rows show each of them larger than one would. */
function columnsFor(cameras: number): number {
  return cameras > 3 ? Math.ceil(cameras / 2) : cameras
}

export function StageToggle({ channelId }: { channelId: ChannelId }) {
  const isMinimized = useStageMinimized(channelId)
  return (
    <IconButton
      icon="chevron-down"
      className="stage-toggle"
      label={isMinimized ? 'Show the stage' : 'Minimize the stage'}
      data-held={isMinimized || undefined}
      onClick={() => setStageMinimized(channelId, !isMinimized)}
    />
  )
}

/** The strip's button goes with the strip, so the bar's takes the focus. */
function showStage(channelId: ChannelId): void {
  if (!pressedByMouse()) document.querySelector<HTMLElement>('.stage-toggle')?.focus()
  setStageMinimized(channelId, false)
}
