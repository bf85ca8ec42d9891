import type { Track } from 'livekit-client'
import { type KeyboardEvent, memo, type PointerEvent } from 'react'
import { IconButton } from '../../../components/IconButton'
import { fakeMedia } from '../../../lib/app/desktop'
import type { CallParticipant } from '../../../lib/room/records'
import { CallFace, Mark } from '../people/CallMembers'
import { TileMenuButton, type TileSubject, TileWithMenu } from '../people/TileMenu'
import { arrow } from './follow'
import { LostWords, TrackVideo } from './TrackVideo'
import type { CameraOrder } from './useCameraOrder'

interface CameraTileProps {
  who: CallParticipant
  join: string
  isLocal: boolean
  isLost: boolean
  track: Track
  form: 'stage' | 'strip' | 'big'
  isPinned: boolean
  isSpeaking: boolean
  isDragged: boolean
  sharesScreen: boolean
  mayGoLeft: boolean
  mayGoRight: boolean
  actions: Pick<CameraOrder, 'press' | 'step'> & { togglePin(key: string): void }
}

/** Its properties are plain values, so that a drag or a new speaker draws only the tiles that it changes. */
export const CameraTile = memo(function CameraTile(props: CameraTileProps) {
  const { who, join, isLocal, track, form, isPinned, sharesScreen, mayGoLeft, mayGoRight, actions } = props
  const { memberId } = who
  const canMove = mayGoLeft || mayGoRight
  const onMove = (by: -1 | 1) => actions.step(memberId, by)
  const onPin = () => actions.togglePin(`camera:${memberId}`)
  const subject: TileSubject = {
    who: isLocal ? undefined : who,
    sharesScreen,
    video: { join, source: 'camera' },
    layout: { isPinned, onPin, moves: canMove ? { mayGoLeft, mayGoRight, onMove } : undefined },
  }

  function moveByKey(event: KeyboardEvent) {
    const direction = arrow(event)
    if (direction) onMove(direction.x + direction.y < 0 ? -1 : 1)
  }

  return (
    <TileWithMenu
      subject={subject}
      name={isLocal ? 'Your camera' : `${who.name}'s camera`}
      className="tile"
      data-form={form}
      data-kind={who.kind}
      data-speaking={props.isSpeaking || undefined}
      data-dragging={props.isDragged || undefined}
      data-lost={props.isLost || undefined}
      {...(canMove && {
        'data-camera': memberId,
        onPointerDown: (event: PointerEvent<HTMLElement>) => actions.press(memberId, event),
      })}
    >
      <TrackVideo
        track={track}
        mirror={isLocal && !fakeMedia}
        fit={form === 'big' ? 'contain' : 'cover'}
        placeholder={<CallFace who={who} size={32} />}
        waitingWords="Video unavailable"
      />
      {canMove && form === 'stage' && (
        <IconButton
          small
          icon="grip"
          className="stage-grip"
          label={isLocal ? 'Move your camera' : `Move ${who.name}'s camera`}
          onKeyDown={moveByKey}
        />
      )}
      {form !== 'strip' && <TileMenuButton subject={subject} />}
      <figcaption>
        {who.muted && <Mark icon="mic-off" label="Muted" />}
        <span className="cut">{who.name}</span>
        {props.isLost && <LostWords />}
      </figcaption>
    </TileWithMenu>
  )
})
