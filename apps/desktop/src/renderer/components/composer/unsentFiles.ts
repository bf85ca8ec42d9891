import { createStore, type Store } from '../../lib/react/store'
import type { PendingFile } from './useUploads'

// Outside the views, so that a look at another one loses no attached file.
const places = new Map<string, Store<PendingFile[]>>()

/** What is attached in a box and wasn't sent. `place` names the writer, too: another may sign in on this computer. */
export function unsentFiles(place: string): Store<PendingFile[]> {
  const files = places.get(place) ?? createStore<PendingFile[]>([])
  places.set(place, files)
  return files
}
