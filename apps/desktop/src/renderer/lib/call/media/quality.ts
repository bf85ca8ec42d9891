import { localStore } from '../../preferences/storage'

export const CALL_QUALITIES = ['standard', 'high', 'music'] as const
export const CALL_QUALITY_LIMITS = ['standard', 'high', 'none'] as const
export const SHARE_QUALITIES = ['sharp', 'balanced', 'smooth', 'smoothHd', 'source', 'source60'] as const
/** "Source" is one button, with its frame rate beside it. */
export const SHARE_CHOICES = SHARE_QUALITIES.filter((quality) => quality !== 'source60')
export const CAMERA_QUALITIES = ['720p', '1080p'] as const
export const DEFAULT_SHARE_QUALITY = 'balanced'

export type VoiceQuality = (typeof CALL_QUALITIES)[number]
export type QualityLimit = (typeof CALL_QUALITY_LIMITS)[number]
export type ShareQuality = (typeof SHARE_QUALITIES)[number]
export type CameraQuality = (typeof CAMERA_QUALITIES)[number]

export const LIMIT_LABEL = { standard: 'Standard', high: 'High', none: 'No limit' }

// A choice is allowed while its rank isn't above the limit's.
const LIMIT_RANK = { standard: 0, high: 1, none: 2 }
const VOICE_RANK = { standard: 0, high: 1, music: 2 }
const SHARE_RANK = { sharp: 0, balanced: 1, smooth: 1, smoothHd: 2, source: 2, source60: 2 }
const CAMERA_RANK = { '720p': 0, '1080p': 1 }

export const VOICE = {
  standard: { label: 'Standard', kbps: 48, stereo: false },
  high: { label: 'High', kbps: 96, stereo: false },
  music: { label: 'Music', kbps: 128, stereo: true },
}

export const CAMERA = {
  '720p': { width: 1280, height: 720, maxBitrate: 1_700_000 },
  '1080p': { width: 1920, height: 1080, maxBitrate: 3_000_000 },
}

interface ShareEntry {
  label: string
  summary: string
  preset: { width: number; height: number; maxFramerate: number; maxBitrate: number }
  contentHint: 'detail' | 'motion'
  degradation: RTCDegradationPreference
}

// The rates are VP8's for each size, times 1.5 at 60 frames a second, times 0.85 for VP9.
export const SHARE: Record<ShareQuality, ShareEntry> = {
  sharp: {
    label: 'Sharp',
    summary: '1080p at 15 fps. Best for code and text.',
    preset: { width: 1920, height: 1080, maxFramerate: 15, maxBitrate: 2_100_000 },
    contentHint: 'detail',
    degradation: 'maintain-resolution',
  },
  balanced: {
    label: 'Balanced',
    summary: '1080p at 30 fps. Good for most sharing.',
    preset: { width: 1920, height: 1080, maxFramerate: 30, maxBitrate: 4_300_000 },
    contentHint: 'detail',
    degradation: 'balanced',
  },
  smooth: {
    label: 'Smooth',
    summary: '720p at 60 fps. Best for video and games.',
    preset: { width: 1280, height: 720, maxFramerate: 60, maxBitrate: 2_600_000 },
    contentHint: 'motion',
    degradation: 'maintain-framerate',
  },
  smoothHd: {
    label: 'Smooth HD',
    summary: '1080p at 60 fps. Full-size video and games.',
    preset: { width: 1920, height: 1080, maxFramerate: 60, maxBitrate: 6_400_000 },
    contentHint: 'motion',
    degradation: 'maintain-framerate',
  },
  source: {
    label: 'Source',
    summary: 'Native resolution up to 4K, 30 fps.',
    preset: { width: 3840, height: 2160, maxFramerate: 30, maxBitrate: 6_800_000 },
    contentHint: 'detail',
    degradation: 'maintain-resolution',
  },
  source60: {
    label: 'Source',
    summary: 'Native resolution up to 4K, 60 fps.',
    preset: { width: 3840, height: 2160, maxFramerate: 60, maxBitrate: 10_200_000 },
    contentHint: 'motion',
    degradation: 'maintain-framerate',
  },
}

const SHARE_KEY = 'varlo.shareQuality'
const CAMERA_KEY = 'varlo.cameraQuality'
const WINDOWS_CAPTURE_GAP_MS = 16

export function voiceAllowed(quality: VoiceQuality, limit: QualityLimit): boolean {
  return VOICE_RANK[quality] <= LIMIT_RANK[limit]
}

export function shareAllowed(quality: ShareQuality, limit: QualityLimit): boolean {
  return SHARE_RANK[quality] <= LIMIT_RANK[limit]
}

export function cameraAllowed(quality: CameraQuality, limit: QualityLimit): boolean {
  return CAMERA_RANK[quality] <= LIMIT_RANK[limit]
}

export function effectiveShare(chosen: ShareQuality, limit: QualityLimit): ShareQuality {
  if (shareAllowed(chosen, limit)) return chosen
  return shareAllowed('balanced', limit) ? 'balanced' : 'sharp'
}

export function effectiveCamera(chosen: CameraQuality, limit: QualityLimit): CameraQuality {
  return cameraAllowed(chosen, limit) ? chosen : '720p'
}

export function choiceOf(quality: ShareQuality): (typeof SHARE_CHOICES)[number] {
  return quality === 'source60' ? 'source' : quality
}

export function fpsOf(quality: ShareQuality): number {
  return SHARE[quality].preset.maxFramerate
}

/** What a 60 fps share really gets on a fast display, when that is less: its frames land on every second or third refresh. */
export function windowsCaptureFps(refreshRate: number | null | undefined): number | undefined {
  if (!refreshRate || refreshRate <= 60) return undefined
  const fps = refreshRate / Math.ceil((WINDOWS_CAPTURE_GAP_MS * refreshRate) / 1000)
  return fps < 59 ? Math.round(fps) : undefined
}

export function rememberedShare(): ShareQuality {
  return SHARE_QUALITIES.find((quality) => quality === localStore.read(SHARE_KEY)) ?? DEFAULT_SHARE_QUALITY
}

export function rememberShare(quality: ShareQuality): void {
  localStore.write(SHARE_KEY, quality)
}

export function rememberedCamera(): CameraQuality {
  return CAMERA_QUALITIES.find((quality) => quality === localStore.read(CAMERA_KEY)) ?? '720p'
}

export function rememberCamera(quality: CameraQuality): void {
  localStore.write(CAMERA_KEY, quality)
}
