import type { GuardedStorage } from '../../../lib/preferences/storage'

export function readJson(storage: GuardedStorage, key: string): unknown {
  try {
    return JSON.parse(storage.read(key) ?? 'null')
  } catch {
    return null
  }
}
