import type { LocalTrack } from 'livekit-client'
import { errorMessage } from '../../room/errorMessage'
import { DEFAULT_DEVICE, deviceWord, errorName, type InputKind } from '../devices/deviceKinds'
import type { MediaEvents } from './mediaParts'

interface Switching {
  kind: InputKind
  events: MediaEvents
  isGone(): boolean
  /** Runs after each device that opened. */
  keepMuted?(): Promise<unknown>
}

/** The library keeps both to itself. Its public `mediaStreamTrack` is the noise filter's output. */
interface TrackInsides {
  pendingDeviceChange: boolean
  _mediaStreamTrack: MediaStreamTrack
}

/** A switch that fails goes back, so that it never leaves the call without a microphone or camera. */
export async function switchDevice(track: LocalTrack, deviceId: string, switching: Switching): Promise<boolean> {
  const { kind, events, keepMuted } = switching
  const previous = await deviceOf(track)
  try {
    const exact = await moveTo(track, { exact: deviceId })
    await keepMuted?.()
    // Another id still counts: the platform may have two for the same hardware.
    const got = (await deviceOf(track))?.slice(0, 6)
    events.log('info', 'device switched', { kind, asked: deviceId.slice(0, 6), got, exact, muted: track.isMuted })
    return true
  } catch (error) {
    events.log('warn', 'device switch failed', { kind, type: errorName(error) })
    events.toast(`Couldn't switch the ${deviceWord(kind)}: ${errorMessage(error)}`)
    await moveBack(track, previous, switching)
    await keepMuted?.().catch(() => {})
    return false
  } finally {
    events.changed()
  }
}

/** A muted track opens its device here too: one that won't open fails now, and no unmute waits for it. */
export async function moveTo(track: LocalTrack, device: ConstrainDOMString): Promise<boolean> {
  // A synthetic track has no device.
  if (track.isUserProvided) return true
  const isExact = await track.setDeviceId(device)
  if (track.isMuted && needsDevice(track)) await track.restartTrack()
  return isExact
}

export function needsDevice(track: LocalTrack): boolean {
  const { pendingDeviceChange, _mediaStreamTrack: capture } = track as unknown as TrackInsides
  return !track.isUserProvided && (pendingDeviceChange || capture.readyState === 'ended')
}

export function captureOf(track: LocalTrack): MediaStreamTrack {
  return (track as unknown as TrackInsides)._mediaStreamTrack
}

async function moveBack(track: LocalTrack, previous: string | undefined, { kind, events, isGone }: Switching) {
  const ways = [
    ...(previous ? [{ to: 'the previous one', device: { exact: previous } }] : []),
    ...(kind === 'audioinput' ? [{ to: 'default', device: DEFAULT_DEVICE }] : []),
  ]
  for (const { to, device } of ways) {
    if (isGone()) return
    try {
      await moveTo(track, device)
      return events.log('info', 'device restored', { kind, to })
    } catch {
      events.log('warn', 'device restore failed', { kind })
    }
  }
}

async function deviceOf(track: LocalTrack): Promise<string | undefined> {
  return (await track.getDeviceId(false).catch(() => undefined)) || undefined
}
