/*
 * Keeps stored texts in a fresh Map per call, which tests can inspect through texts.
 */
import type { GuardedStorage } from '../lib/preferences/storage'

export function memoryStorage(): GuardedStorage & { texts: Map<string, string> } {
  const texts = new Map<string, string>()
  return {
    texts,
    read: (key) => texts.get(key),
    write: (key, text) => texts.set(key, text),
    remove: (key) => texts.delete(key),
  }
}
