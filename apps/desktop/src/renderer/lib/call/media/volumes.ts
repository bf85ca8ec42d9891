import { isRecord } from '@varlo/protocol/isRecord'
import { localStore } from '../../preferences/storage'
import { readStoredJson } from '../../preferences/storedJson'

const KEY = 'varlo.callVolume'
export const MAX_LEVEL = 2

/** Level 1 plays a sound as it was sent. */
export interface PlaybackVolume {
  level: number
  muted: boolean
}

/** A member's microphone, and the sound of their shared screen. */
export type SoundSource = 'voice' | 'stream'
export type MemberVolumes = Record<SoundSource, PlaybackVolume>
export type Volumes = ReadonlyMap<string, MemberVolumes>

const FULL: PlaybackVolume = { level: 1, muted: false }

export function rememberedVolumes(): Volumes {
  const stored = readStoredJson(KEY)
  const volumes = new Map<string, MemberVolumes>()
  for (const [memberId, entry] of Object.entries(isRecord(stored) ? stored : {})) {
    if (isRecord(entry)) volumes.set(memberId, { voice: readVolume(entry.voice), stream: readVolume(entry.stream) })
  }
  return volumes
}

export function volumeOf(volumes: Volumes, memberId: string): MemberVolumes {
  return volumes.get(memberId) ?? { voice: FULL, stream: FULL }
}

/** Also remembers them. Only members whom someone changed are kept. */
export function withVolume(volumes: Volumes, memberId: string, source: SoundSource, volume: PlaybackVolume): Volumes {
  const level = Math.min(Math.max(volume.level, 0), MAX_LEVEL)
  const entry = { ...volumeOf(volumes, memberId), [source]: { level, muted: volume.muted } }
  const next = new Map(volumes).set(memberId, entry)
  if (isFull(entry.voice) && isFull(entry.stream)) next.delete(memberId)
  localStore.write(KEY, JSON.stringify(Object.fromEntries(next)))
  return next
}

export function playbackLevel({ level, muted }: PlaybackVolume): number {
  return muted ? 0 : level
}

function isFull({ level, muted }: PlaybackVolume): boolean {
  return level === 1 && !muted
}

function readVolume(stored: unknown): PlaybackVolume {
  const { level, muted } = isRecord(stored) ? stored : {}
  return typeof level === 'number' && level >= 0 && level <= MAX_LEVEL && typeof muted === 'boolean'
    ? { level, muted }
    : FULL
}
