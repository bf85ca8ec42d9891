import type { LocalTrack, Room, Track, TrackPublishOptions } from 'livekit-client'

/** The member's own tracks in one media room, always read from the room itself. */
export class Publications {
  /** The call has moved on: whatever is still opening for this room is stopped. */
  isGone = false
  /** The library is publishing everything anew, and replacements wait. */
  isReconnecting = false
  private ownUnpublishes = 0

  constructor(readonly room: Room) {}

  /** What is unpublished meanwhile wasn't ended by the person. */
  get isReplacing(): boolean {
    return this.ownUnpublishes > 0 || this.isReconnecting
  }

  /** Oldest first. */
  tracks(...sources: Track.Source[]): LocalTrack[] {
    const publications = [...this.room.localParticipant.trackPublications.values()]
    return publications.flatMap(({ source, track }) => (track && sources.includes(source) ? [track] : []))
  }

  holds(source: Track.Source, track: LocalTrack | undefined): boolean {
    return track !== undefined && this.tracks(source).includes(track)
  }

  async publish(track: LocalTrack, options: TrackPublishOptions): Promise<void> {
    try {
      await this.room.localParticipant.publishTrack(track, options)
    } catch (error) {
      track.stop()
      throw error
    }
  }

  async unpublish(track: LocalTrack): Promise<void> {
    this.ownUnpublishes++
    try {
      await this.room.localParticipant.unpublishTrack(track, true)
    } finally {
      this.ownUnpublishes--
    }
  }

  /** Stops at once, and never fails. */
  async discard(track: LocalTrack): Promise<void> {
    track.stop()
    await this.unpublish(track).catch(() => {})
  }

  /** A reconnect can leave two of a source. The own one stays, else the newest. */
  async dedupe(source: Track.Source, own: LocalTrack | undefined): Promise<void> {
    const tracks = this.tracks(source)
    const kept = this.holds(source, own) ? own : tracks.at(-1)
    for (const track of tracks) if (track !== kept) await this.discard(track)
  }
}
