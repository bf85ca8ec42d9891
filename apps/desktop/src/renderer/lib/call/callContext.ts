import { api } from '@varlo/backend/api'
import type { Track } from 'livekit-client'
import { createContext, use } from 'react'
import type { ChannelId, LiveCall } from '../room/records'
import { useSoftZozuQuery } from '../session'
import type { ShareSource } from './media/mediaParts'
import type { KrispState } from './media/noiseFilter'
import type { CameraQuality, QualityLimit, ShareQuality, VoiceQuality } from './media/quality'
import type { VideoChoice, VideoSource, VideoView } from './media/videoViews'
import type { PlaybackVolume, SoundSource, Volumes } from './media/volumes'
import type { CallState } from './session/callState'
import type { CallTile } from './tiles'

/** None of these fails. Mute, camera and share do nothing until the room has answered the join. */
export interface CallActions {
  join(channelId: ChannelId): Promise<void>
  leave(): Promise<void>
  toggleMute(): Promise<void>
  toggleCamera(): void
  shareScreen(source: ShareSource, audio: boolean, quality: ShareQuality): Promise<void>
  stopScreen(): Promise<void>
  changeShareQuality(quality: ShareQuality): Promise<void>
  setCameraQuality(quality: CameraQuality): Promise<void>
  setVideoView(join: string, source: VideoSource, view: VideoView): void
  videoChoicesFor(join: string, source: VideoSource): VideoChoice[]
  setVolume(memberId: string, source: SoundSource, volume: PlaybackVolume): void
}

export interface Call extends Omit<CallState, 'participationId'>, CallActions {
  muted: boolean
  camera: boolean
  screen: boolean
  /** Members' ids. */
  speaking: ReadonlySet<string>
  tiles: CallTile[]
  shareQuality?: ShareQuality
  voice: VoiceQuality
  videoViews: ReadonlyMap<string, VideoView>
  volumes: Volumes
  cameraQuality: CameraQuality
  micTrack?: MediaStreamTrack
  selfCamera?: Track
  krisp: KrispState
}

/** Read it directly only in a view that may stand outside the shell. */
export const CallContext = createContext<Call | undefined>(undefined)

export function useCall(): Call {
  const call = use(CallContext)
  if (!call) throw new Error('useCall outside CallProvider')
  return call
}

export function useLiveCalls(): LiveCall[] | undefined {
  return useSoftZozuQuery(api.calls.live, {})
}

export function useCallQualityLimit(): QualityLimit {
  return useSoftZozuQuery(api.teams.settings, {})?.callQualityLimit ?? 'none'
}
