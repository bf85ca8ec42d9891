import { localStore } from '../../../lib/preferences/storage'
import { readStoredJson } from '../../../lib/preferences/storedJson'

const RECENT_KEY = 'varlo.recentEmoji'
const MAX_RECENT = 16

/** Newest first. */
export function recentEmoji(): string[] {
  const stored = readStoredJson(RECENT_KEY)
  return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string').slice(0, MAX_RECENT) : []
}

export function rememberEmoji(emoji: string): void {
  localStore.write(RECENT_KEY, JSON.stringify([...new Set([emoji, ...recentEmoji()])].slice(0, MAX_RECENT)))
}
