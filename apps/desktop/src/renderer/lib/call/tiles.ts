import type { Participant, RemoteTrackPublication, Room, Track } from 'livekit-client'
import { SOURCE } from './media/trackSettings'
import { HIGHEST_LAYER, type VideoSource, type VideoView, videoChoices, videoKey } from './media/videoViews'

/** One for each join in the media room. A member who is in the call from two windows has two. */
export interface CallTile {
  /** The member's id. */
  identity: string
  join: string
  isLocal: boolean
  /** Nothing comes from them now: what shows is their last picture. */
  isLost: boolean
  camera?: Track
  screen?: Track
}

/** The call service names a join by its member's id, a full stop and its own. */
export function memberIdOf(join: string): string {
  return join.split('.')[0] ?? join
}

/** The own one first. */
export function tilesOf(room: Room): CallTile[] {
  return [room.localParticipant, ...room.remoteParticipants.values()].map((participant) => ({
    identity: memberIdOf(participant.identity),
    join: participant.identity,
    isLocal: participant === room.localParticipant,
    isLost: participant !== room.localParticipant && `${participant.connectionQuality}` === 'lost',
    camera: shownTrack(participant, 'camera'),
    screen: shownTrack(participant, 'screen'),
  }))
}

export function videoChoicesIn(room: Room | undefined, join: string, source: VideoSource) {
  const publication = room && received(room, join, source)
  return videoChoices(publication?.trackInfo?.layers, publication?.simulcasted)
}

/** "Medium" and "Low" hold whatever the tile's size. Auto leaves the layer to that size again. */
export function applyVideoViews(room: Room, views: ReadonlyMap<string, VideoView>): void {
  for (const join of room.remoteParticipants.keys()) {
    for (const source of ['camera', 'screen'] as const) {
      const choice = videoChoicesIn(room, join, source).find(({ view }) => view === views.get(videoKey(join, source)))
      received(room, join, source)?.setVideoQuality(choice?.quality ?? HIGHEST_LAYER)
    }
  }
}

function shownTrack(participant: Participant, source: VideoSource): Track | undefined {
  const publication = participant.getTrackPublication(SOURCE[source])
  return publication?.isMuted ? undefined : publication?.track
}

function received(room: Room, join: string, source: VideoSource): RemoteTrackPublication | undefined {
  const publication = room.remoteParticipants.get(join)?.getTrackPublication(SOURCE[source])
  return publication?.isSubscribed ? publication : undefined
}
