import { parseJson } from '@varlo/protocol/json'
import { localStore } from './storage'

/** Nothing when the key is missing, or holds anything but JSON. */
export function readStoredJson(key: string, storage = localStore): unknown {
  return parseJson(storage.read(key) ?? '')
}
