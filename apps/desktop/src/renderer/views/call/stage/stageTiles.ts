import type { Track } from 'livekit-client'
import type { CallLayout } from '../../../lib/call/layout/stageLayout'
import type { CallTile } from '../../../lib/call/tiles'
import type { CallParticipant } from '../../../lib/room/records'

const MAX_TILES = 12

export interface Picture {
  /** As the layout's `pinned` names it. */
  key: string
  tile: CallTile
  track: Track
}

/** A screen shows even while the room doesn't list its sharer yet. */
export type ScreenPicture = Picture & { who?: CallParticipant }
export type CameraPicture = Picture & { who: CallParticipant }

/** What the stage shows, but for the order of the cameras. A pin or a pop that names a tile that has gone does nothing. */
export function stageTiles(
  tiles: CallTile[],
  participants: CallParticipant[],
  layout: Pick<CallLayout, 'pinned' | 'popped'>,
) {
  const allScreens = tiles.flatMap((tile): ScreenPicture[] => {
    const who = participants.find(({ memberId }) => memberId === tile.identity)
    return tile.screen ? [{ key: `screen:${tile.join}`, tile, track: tile.screen, who }] : []
  })
  // One a member, however often they are in the call.
  const allCameras = participants.flatMap((who): CameraPicture[] => {
    const tile = newest(tiles.filter(({ identity, camera }) => identity === who.memberId && camera))
    return tile?.camera ? [{ key: `camera:${who.memberId}`, tile, track: tile.camera, who }] : []
  })
  const floating = allScreens.find(({ tile }) => tile.join === layout.popped)
  const screens = allScreens.filter((screen) => screen !== floating)
  const pinnedCamera = allCameras.find(({ key }) => key === layout.pinned)
  return {
    floating,
    screens,
    pinnedScreen: screens.find(({ key }) => key === layout.pinned),
    pinnedCamera,
    /** Those that can move. */
    cameras: allCameras.filter((camera) => camera !== pinnedCamera),
  }
}

/** Who lost the network and joined again is there twice for a while. In the own window its own camera counts. */
function newest(tiles: CallTile[]): CallTile | undefined {
  return tiles.find(({ isLocal }) => isLocal) ?? tiles.findLast(({ isLost }) => !isLost) ?? tiles.at(-1)
}

/** One tile counts those for whom there is no room. */
export function withinLimit<Camera>(cameras: Camera[]): { shown: Camera[]; leftOut: Camera[] } {
  const count = cameras.length > MAX_TILES ? MAX_TILES - 1 : MAX_TILES
  return { shown: cameras.slice(0, count), leftOut: cameras.slice(count) }
}
