import { sessionStore } from '../preferences/storage'
import { readStoredJson } from '../preferences/storedJson'

const KEY = 'varlo.heard'
// An entry has some 40 characters, and what waits that long may well be said again.
const MOST_KEPT = 1000

const stored = readStoredJson(KEY, sessionStore)
const heard = new Set(Array.isArray(stored) ? stored.map(String) : [])

/** Answers yes once for each id, also when a view that shows it comes back or the page is loaded anew. */
export function isFirstHeard(id: string): boolean {
  if (heard.has(id)) return false
  heard.add(id)
  const [oldest = ''] = heard
  if (heard.size > MOST_KEPT) heard.delete(oldest)
  sessionStore.write(KEY, JSON.stringify([...heard]))
  return true
}
