import { Queue } from '@varlo/protocol/queue'
import type { LocalAudioTrack, LocalTrack } from 'livekit-client'
import { errorMessage } from '../../room/errorMessage'
import { deviceError } from '../devices/deviceKinds'
import type { MediaParts } from './mediaParts'
import { bounded } from './opening'
import type { Publications } from './Publications'
import { VOICE, type VoiceQuality } from './quality'
import { needsDevice, switchDevice } from './switchDevice'
import { micOptions, SOURCE } from './trackSettings'

const MAX_SETTLE_PASSES = 4

/** The microphone in one media room. */
export class Microphone {
  private readonly lane = new Queue()
  private own?: { track: LocalAudioTrack; quality: VoiceQuality }
  /** On its way to being published, where a mute must reach it too. */
  private publishing?: LocalAudioTrack
  private voice?: VoiceQuality
  private hasStarted = false
  private url = ''

  constructor(
    private readonly room: Publications,
    private readonly parts: MediaParts,
  ) {}

  get track(): LocalTrack | undefined {
    return this.room.tracks(SOURCE.microphone).at(-1)
  }

  get isReady(): boolean {
    return this.hasStarted && !this.room.isReconnecting && !this.room.isGone
  }

  isOwn(track: LocalTrack): boolean {
    return this.own?.track === track
  }

  /** Without a time limit: the person may be reading a permission prompt. */
  async start(quality: VoiceQuality, url: string): Promise<void> {
    this.url = url
    this.voice ??= quality
    await this.lane.run(async () => {
      if (!this.room.isGone && !this.track) await this.publish(this.voice ?? quality, (opening) => opening)
    })
    this.hasStarted = true
  }

  setVoice(quality: VoiceQuality): void {
    const from = this.voice ?? 'standard'
    this.voice = quality
    if (from === quality) return
    this.parts.events.log('info', 'voice quality changed', { from, to: quality })
    this.sync()
  }

  sync(): void {
    if (this.isReady) void this.lane.run(() => this.replace())
  }

  /** A mute takes effect at once. An unmute waits its turn behind whatever device is opening. */
  async applyMute(): Promise<void> {
    const settling = this.lane.run(() => this.settleMute())
    settling.catch((error) => this.parts.events.toast(deviceError(error, 'microphone')))
    await this.keepMuted().catch(() => {})
  }

  switchTo(deviceId: string): Promise<boolean> {
    const { room, parts } = this
    const switching = { kind: 'audioinput', events: parts.events, isGone: () => room.isGone } as const
    return this.lane.run(async () => {
      if (room.isGone || !this.track) return true
      const hasMoved = await switchDevice(this.track, deviceId, { ...switching, keepMuted: () => this.keepMuted() })
      // The library mutes a microphone whose device was pulled out.
      if (hasMoved) await this.settleMute()
      return hasMoved
    })
  }

  private async keepMuted(): Promise<void> {
    if (!this.parts.wishes.effective.muted) return
    const tracks = new Set([...this.room.tracks(SOURCE.microphone), this.own?.track, this.publishing])
    await Promise.all([...tracks].map((track) => track?.mute()))
  }

  /** Each pass reads the wish again, so a mute pressed while a device opens isn't undone by the unmute before it. */
  private async settleMute(): Promise<void> {
    for (let pass = 0; pass < MAX_SETTLE_PASSES && !this.room.isGone; pass++) {
      const { muted } = this.parts.wishes.effective
      const track = this.track ?? (this.room.isReconnecting ? this.own?.track : undefined)
      if (!track && !muted) this.sync()
      if (!track || track.isMuted === muted) return
      if (muted) await track.mute()
      else if (needsDevice(track)) await track.restartTrack()
      else await track.unmute()
    }
  }

  private async replace(): Promise<void> {
    const { room, voice: target } = this
    if (!this.isReady || !target) return
    await room.dedupe(SOURCE.microphone, this.own?.track)
    const applied = room.holds(SOURCE.microphone, this.own?.track) ? this.own?.quality : undefined
    if (applied === target) return
    if (this.track) await room.unpublish(this.track).catch((error) => this.toast(error))
    if (room.isGone || this.track) return
    this.own = undefined
    try {
      if ((await this.publish(target)) && applied) this.parts.events.toast(voiceToast(target), true)
    } catch (error) {
      this.toast(error)
      // One that still can't open comes back when the person unmutes.
      if (applied && !room.isGone && !this.track) await this.publish(applied).catch(() => {})
    }
    this.parts.events.changed()
  }

  private async publish(quality: VoiceQuality, wait = inTime): Promise<boolean> {
    const { room } = this
    const { devices, events, wishes } = this.parts
    const track = await wait(devices.openMic(room.room, quality))
    this.publishing = track
    await this.keepMuted()
    if (!room.isGone) await room.publish(track, micOptions(quality).publish)
    if (room.isGone) {
      await room.discard(track)
      return false
    }
    this.own = { track, quality }
    if (track.isMuted !== wishes.effective.muted) await (track.isMuted ? track.unmute() : track.mute())
    events.changed()
    events.log('info', 'microphone published', { quality, muted: track.isMuted })
    devices.micPublished?.(track, quality, this.url).catch(() => {})
    return true
  }

  private toast(error: unknown): void {
    this.parts.events.toast(errorMessage(error))
  }
}

function inTime(opening: Promise<LocalAudioTrack>): Promise<LocalAudioTrack> {
  return bounded('microphone', opening, (late) => late.stop())
}

function voiceToast(quality: VoiceQuality): string {
  if (quality === 'music') return 'Voice quality is now Music: stereo, with noise suppression and auto gain off.'
  return `Voice quality is now ${VOICE[quality].label}.`
}
