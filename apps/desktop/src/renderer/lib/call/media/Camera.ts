import { Queue } from '@varlo/protocol/queue'
import type { LocalTrack, LocalVideoTrack } from 'livekit-client'
import { errorMessage } from '../../room/errorMessage'
import type { MediaParts } from './mediaParts'
import { bounded } from './opening'
import type { Publications } from './Publications'
import { type CameraQuality, effectiveCamera } from './quality'
import { switchDevice } from './switchDevice'
import { cameraOptions, SOURCE } from './trackSettings'

/** The camera in one media room. */
export class Camera {
  private readonly lane = new Queue()
  private own?: { track: LocalVideoTrack; quality: CameraQuality }
  /** The failure of an older request doesn't turn off a newer one. */
  private newestRequest = 0

  constructor(
    private readonly room: Publications,
    private readonly parts: MediaParts,
  ) {}

  get track(): LocalTrack | undefined {
    return this.room.tracks(SOURCE.camera).at(-1)
  }

  request(): Promise<void> {
    this.newestRequest++
    return this.sync()
  }

  async sync(): Promise<void> {
    const { wishes, events } = this.parts
    const request = this.newestRequest
    try {
      await this.lane.run(() => this.replace())
    } catch (error) {
      events.toast(errorMessage(error))
      if (this.room.isGone || request !== this.newestRequest || !wishes.effective.camera || this.track) return
      wishes.camera = false
      events.report({ camera: false })
      events.changed()
    }
  }

  switchTo(deviceId: string): Promise<boolean> {
    const isGone = () => this.room.isGone
    return this.lane.run(async () => {
      if (isGone() || !this.track) return true
      const hasMoved = await switchDevice(this.track, deviceId, {
        kind: 'videoinput',
        events: this.parts.events,
        isGone,
      })
      // The library mutes a camera whose device was pulled out.
      if (hasMoved && this.target && this.track?.isMuted) await this.track.unmute()
      return hasMoved
    })
  }

  /** Past the lane, which may be waiting for a device. Answers how many it stopped. */
  stopNow(): number {
    const tracks = new Set([...this.room.tracks(SOURCE.camera), ...(this.own ? [this.own.track] : [])])
    this.own = undefined
    for (const track of tracks) {
      // While it reconnects, the library would open an unmuted camera again.
      track.mute().catch(() => {})
      void this.room.discard(track)
    }
    return tracks.size
  }

  private get target(): CameraQuality | undefined {
    const { effective, cameraQuality, limit } = this.parts.wishes
    return effective.camera && !this.room.isGone ? effectiveCamera(cameraQuality, limit) : undefined
  }

  private async replace(): Promise<void> {
    const { room } = this
    const { devices, events } = this.parts
    if (room.isGone || room.isReconnecting) return
    await room.dedupe(SOURCE.camera, this.own?.track)
    const quality = this.target
    const applied = room.holds(SOURCE.camera, this.own?.track) ? this.own?.quality : undefined
    if (quality ? applied === quality : !this.track) return
    if (this.track) await room.unpublish(this.track)
    this.own = undefined
    events.changed()
    if (!quality) return
    const track = await bounded('camera', devices.openCamera(room.room, quality), (late) => late.stop())
    if (this.target !== quality) return track.stop()
    await room.publish(track, cameraOptions(quality).publish)
    if (this.target !== quality) return room.discard(track)
    this.own = { track, quality }
    events.log('info', 'camera published', { quality })
    events.changed()
  }
}
