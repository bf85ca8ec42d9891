import { isRecord } from '@varlo/protocol/isRecord'
import { useState } from 'react'
import { isVolume } from '../../browser-frame/browserFrameMessage'
import { localStore } from '../../lib/preferences/storage'
import { readStoredJson } from '../../lib/preferences/storedJson'

const KEY = 'varlo.browserVolume'
const FULL = { level: 1, muted: false }

/** What this viewer hears, on this computer. */
export interface PlaybackVolume {
  level: number
  muted: boolean
}

export function useBrowserVolume(): [PlaybackVolume, (volume: PlaybackVolume) => void] {
  const [volume, setVolume] = useState(storedVolume)
  function keep(next: PlaybackVolume) {
    setVolume(next)
    localStore.write(KEY, JSON.stringify(next))
  }
  return [volume, keep]
}

export function playbackLevel({ level, muted }: PlaybackVolume): number {
  return muted ? 0 : level
}

function storedVolume(): PlaybackVolume {
  const stored = readStoredJson(KEY)
  const { level, muted } = isRecord(stored) ? stored : FULL
  return isVolume(level) && typeof muted === 'boolean' ? { level, muted } : FULL
}
