import { parseJson } from '@varlo/protocol/json'
import { localStore } from './storage'

/** Nothing when the key is missing, or holds anything but JSON. */
export function readStoredJson(key: string, storage = localStore): unknown {
  const text = storage.read(key)
  // Most keys are missing, and an error thrown while the page starts can make the browser read its whole script again.
  return text ? parseJson(text) : undefined
}
