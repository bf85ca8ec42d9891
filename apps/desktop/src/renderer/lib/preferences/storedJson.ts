import { localStore } from './storage'

/** Nothing when the key is missing, or holds anything but JSON. */
export function readStoredJson(key: string, storage = localStore): unknown {
  try {
    return JSON.parse(storage.read(key) ?? '')
  } catch {
    return undefined
  }
}
