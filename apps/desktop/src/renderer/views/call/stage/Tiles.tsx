import type { KeyboardEvent, PointerEvent } from 'react'
import { Icon } from '../../../components/Icon'
import { IconButton } from '../../../components/IconButton'
import { fakeMedia } from '../../../lib/app/desktop'
import { useCall } from '../../../lib/call/callContext'
import { CallFace, Mark } from '../people/CallMembers'
import { type LayoutActions, TileMenuButton, type TileSubject, TileWithMenu } from '../people/TileMenu'
import { ScreenTools } from '../share/ScreenTools'
import { arrow } from './follow'
import type { CameraPicture, ScreenPicture } from './stageTiles'
import { TrackVideo } from './TrackVideo'
import type { CameraOrder } from './useCameraOrder'

type Pinning = Pick<LayoutActions, 'isPinned' | 'onPin'>

interface ScreenTileProps {
  screen: ScreenPicture
  form: 'stage' | 'strip' | 'float'
  pinning: Pinning
  expanded: boolean
  onExpand: () => void
  onPop: () => void
}

export function ScreenTile({ screen: { tile, track, who }, form, pinning, ...tools }: ScreenTileProps) {
  const { join, isLocal } = tile
  const name = isLocal ? 'Your screen' : who ? `${who.name}'s screen` : 'Shared screen'
  const subject: TileSubject = {
    who: isLocal ? undefined : who,
    sharesScreen: true,
    video: { join, source: 'screen' },
    layout: form === 'float' ? undefined : pinning,
  }
  return (
    <TileWithMenu
      subject={subject}
      name={name}
      className="tile"
      data-screen
      data-form={form}
      data-expanded={tools.expanded || undefined}
    >
      <TrackVideo
        track={track}
        fit="contain"
        placeholder={<Icon name="screen" size={20} />}
        waitingWords={`${who ? `${who.name}’s screen` : 'Shared screen'}: Waiting for screen`}
      />
      {form !== 'strip' && <ScreenTools {...{ join, isLocal, subject }} {...tools} popped={form === 'float'} />}
      <figcaption>
        <Icon name="screen" size={12} />
        <span className="cut">{name}</span>
      </figcaption>
    </TileWithMenu>
  )
}

interface CameraTileProps {
  camera: CameraPicture
  form: 'stage' | 'strip' | 'big'
  pinning: Pinning
  cameraOrder: CameraOrder
}

export function CameraTile({ camera: { tile, track, who }, form, pinning, cameraOrder }: CameraTileProps) {
  const { speaking, tiles } = useCall()
  const { order, draggedId, press, step } = cameraOrder
  const { memberId } = who
  const index = order.indexOf(memberId)
  const canMove = index >= 0 && order.length > 1
  const onMove = (by: -1 | 1) => step(memberId, by)
  const subject: TileSubject = {
    who: tile.isLocal ? undefined : who,
    sharesScreen: tiles.some(({ identity, screen }) => identity === memberId && screen),
    video: { join: tile.join, source: 'camera' },
    layout: {
      ...pinning,
      moves: canMove ? { mayGoLeft: index > 0, mayGoRight: index < order.length - 1, onMove } : undefined,
    },
  }

  function moveByKey(event: KeyboardEvent) {
    const direction = arrow(event)
    if (direction) onMove(direction.x + direction.y < 0 ? -1 : 1)
  }

  return (
    <TileWithMenu
      subject={subject}
      name={tile.isLocal ? 'Your camera' : `${who.name}'s camera`}
      className="tile"
      data-form={form}
      data-kind={who.kind}
      data-speaking={speaking.has(memberId) || undefined}
      data-dragging={draggedId === memberId || undefined}
      {...(canMove && {
        'data-camera': memberId,
        onPointerDown: (event: PointerEvent<HTMLElement>) => press(memberId, event),
      })}
    >
      <TrackVideo
        track={track}
        mirror={tile.isLocal && !fakeMedia}
        fit={form === 'big' ? 'contain' : 'cover'}
        placeholder={<CallFace who={who} size={32} />}
        waitingWords="Video unavailable"
      />
      {canMove && form === 'stage' && (
        <IconButton
          small
          icon="grip"
          className="stage-grip"
          label={tile.isLocal ? 'Move your camera' : `Move ${who.name}'s camera`}
          onKeyDown={moveByKey}
        />
      )}
      {form !== 'strip' && <TileMenuButton subject={subject} />}
      <figcaption>
        {who.muted && <Mark icon="mic-off" label="Muted" />}
        <span className="cut">{who.name}</span>
      </figcaption>
    </TileWithMenu>
  )
}
