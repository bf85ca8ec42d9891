import { createHash } from 'node:crypto'

/** The same for the same thing in every run, so that either side knows a create that is sent again. */
export function createKey(kind: 'board' | 'boardtask' | 'varlotask', ...parts: string[]): string {
  return `${kind}:${createHash('sha256').update(JSON.stringify(parts)).digest('base64url').slice(0, 32)}`
}

/** Adds or renews an entry. Beyond `limit` entries the oldest goes. */
export function cacheBounded<Value>(map: Map<string, Value>, key: string, value: Value, limit: number): void {
  map.delete(key)
  map.set(key, value)
  for (const oldest of map.keys()) {
    if (map.size <= limit) return
    map.delete(oldest)
  }
}
