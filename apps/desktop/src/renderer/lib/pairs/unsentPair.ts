import { unsentWords, type Words } from '../chat/unsentWords'
import type { Store } from '../react/store'
import type { PairId } from '../room/records'

/** What stands in a Pair's box. `me` is the person's seat in it. */
export function unsentInPair(me: string, pairId: PairId): Store<Words> {
  return unsentWords(me, `pair ${pairId}`)
}
