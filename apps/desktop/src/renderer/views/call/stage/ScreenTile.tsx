import { Icon } from '../../../components/Icon'
import { type LayoutActions, type TileSubject, TileWithMenu } from '../people/TileMenu'
import { ScreenTools } from '../share/ScreenTools'
import type { ScreenPicture } from './stageTiles'
import { LostWords, TrackVideo } from './TrackVideo'

interface ScreenTileProps {
  screen: ScreenPicture
  form: 'stage' | 'strip' | 'float'
  pinning: LayoutActions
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
      data-lost={tile.isLost || undefined}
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
        {tile.isLost && <LostWords />}
      </figcaption>
    </TileWithMenu>
  )
}
