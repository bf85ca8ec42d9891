import { createStore, type Store } from './store'

// Outside the views, so that a look at another one loses no half sentence.
const texts = new Map<string, Store<string>>()

/** What stands in a box and wasn't sent. `place` names the writer, too: another may sign in on this computer. */
export function unsentText(place: string): Store<string> {
  const text = texts.get(place) ?? createStore('')
  texts.set(place, text)
  return text
}
