import type { ComponentProps, ReactNode } from 'react'
import { IconButton } from '../../../components/IconButton'
import { ContextMenu, Menu, MenuCheck, MenuChoice, MenuGroup, MenuItem, MenuSeparator } from '../../../components/Menu'
import { useCall } from '../../../lib/call/callContext'
import { type VideoSource, videoKey } from '../../../lib/call/media/videoViews'
import { type SoundSource, volumeOf } from '../../../lib/call/media/volumes'
import type { CallParticipant } from '../../../lib/room/records'
import { VolumeSlider } from './VolumeSlider'
import './people.css'

// Nothing in these menus changes what anyone else hears or sees.

/** `context` takes no focus, for a row inside a listbox. */
export type Reach = 'full' | 'context'

export interface LayoutActions {
  isPinned: boolean
  onPin(): void
  moves?: { mayGoLeft: boolean; mayGoRight: boolean; onMove(step: -1 | 1): void }
}

export interface TileSubject {
  /** Absent on the viewer's own tile. */
  who?: CallParticipant
  sharesScreen: boolean
  video?: { join: string; source: VideoSource }
  layout?: LayoutActions
}

interface TileWithMenuProps extends ComponentProps<'figure'> {
  subject: TileSubject
  name: string
}

export function TileWithMenu({ subject, name, ...figure }: TileWithMenuProps) {
  const { who, layout } = subject
  if (!who && !layout) return <figure {...figure} />
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the menu key opens its menu
  const trigger = <figure {...figure} tabIndex={0} aria-label={who ? `${who.name}: volume and quality` : name} />
  return (
    <ContextMenu trigger={trigger} label={who ? `${who.name}, for you` : name}>
      {who ? (
        <TileMenuContent {...subject} who={who} />
      ) : (
        <MenuGroup label={name}>{layout && <LayoutItems {...layout} />}</MenuGroup>
      )}
    </ContextMenu>
  )
}

export function PersonRowWithMenu({
  who,
  reach,
  children,
}: {
  who: CallParticipant
  reach: Reach
  children: ReactNode
}) {
  const subject = { who, sharesScreen: who.screen }
  const focusable = reach === 'full' && { tabIndex: 0, 'aria-label': `${who.name}: volume` }
  const row = (
    <li className="call-member" {...focusable}>
      {children}
      {focusable && <TileMenuButton subject={subject} label={`Volume for ${who.name}`} />}
    </li>
  )
  return (
    <ContextMenu trigger={row} label={`${who.name}, for you`}>
      <TileMenuContent {...subject} />
    </ContextMenu>
  )
}

export function TileMenuButton({ subject, label }: { subject: TileSubject; label?: string }) {
  const { who } = subject
  if (!who) return null
  const button = (
    <IconButton
      small
      icon="volume"
      className="tile-menu-button"
      label={label ?? `Volume and quality for ${who.name}`}
    />
  )
  return (
    <Menu trigger={button} label={`${who.name}, for you`} align="end">
      <TileMenuContent {...subject} who={who} />
    </Menu>
  )
}

function TileMenuContent({ who, sharesScreen, video, layout }: TileSubject & { who: CallParticipant }) {
  const { volumes, setVolume } = useCall()
  const own = volumeOf(volumes, who.memberId)
  const slider = (source: SoundSource, label: string) => (
    <VolumeSlider
      label={label}
      volume={own[source]}
      onChange={(level) => setVolume(who.memberId, source, { level, muted: false })}
    />
  )
  // A sound that was turned down to nothing comes back at 100%.
  const mute = (source: SoundSource, words: string) => (
    <MenuCheck
      checked={own[source].muted}
      onChange={(muted) => setVolume(who.memberId, source, { level: own[source].level || Number(!muted), muted })}
    >
      {words}
    </MenuCheck>
  )
  return (
    <>
      <MenuGroup label={who.name}>
        {layout && <LayoutItems {...layout} />}
        {layout && <MenuSeparator />}
        {slider('voice', 'Voice')}
        {sharesScreen && slider('stream', 'Screen sound')}
        {mute('voice', `Mute ${who.name.split(/\s+/)[0]} for you`)}
        {sharesScreen && mute('stream', "Mute the screen's sound for you")}
      </MenuGroup>
      {video && <VideoQualityItems {...video} />}
      <p className="tile-menu-note">Only you hear and see these changes.</p>
    </>
  )
}

function VideoQualityItems({ join, source }: { join: string; source: VideoSource }) {
  const { videoChoicesFor, videoViews, setVideoView } = useCall()
  const choices = videoChoicesFor(join, source)
  if (choices.length < 2) return null
  return (
    <>
      <MenuSeparator />
      <MenuGroup label={source === 'screen' ? 'Screen quality' : 'Camera quality'}>
        <MenuChoice
          value={videoViews.get(videoKey(join, source)) ?? 'auto'}
          options={choices.map(({ view, label }) => ({ value: view, label }))}
          onChange={(view) => setVideoView(join, source, view)}
        />
      </MenuGroup>
    </>
  )
}

function LayoutItems({ isPinned, onPin, moves }: LayoutActions) {
  return (
    <>
      <MenuItem icon="pushpin" onClick={onPin}>
        {isPinned ? 'Unpin' : 'Pin'}
      </MenuItem>
      {moves && (
        <>
          <MenuItem icon="chevron-left" disabled={!moves.mayGoLeft} onClick={() => moves.onMove(-1)}>
            Move left
          </MenuItem>
          <MenuItem icon="chevron" disabled={!moves.mayGoRight} onClick={() => moves.onMove(1)}>
            Move right
          </MenuItem>
        </>
      )}
    </>
  )
}
