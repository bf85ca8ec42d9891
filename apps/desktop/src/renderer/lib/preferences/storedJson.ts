import { localStore } from './storage'

/** Nothing when the key is missing, or holds anything but JSON. */
export function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(localStore.read(key) ?? '')
  } catch {
    return undefined
  }
}
