import { isRecord } from '@varlo/protocol/isRecord'
import type { SentAs } from '../chat/sentAs'
import { type BoxKind, joinTexts, unsentIn } from '../preferences/unsent'
import type { Store } from '../react/store'
import type { PairId } from '../room/records'

interface PairDraft {
  text: string
  /** Given with its first try. */
  sentAs?: SentAs
}

const PAIR_DRAFT: BoxKind<PairDraft> = {
  empty: { text: '' },
  isEmpty: ({ text }) => text === '',
  read: (stored) => (isPairDraft(stored) ? stored : undefined),
  join: (earlier, since) => ({ text: joinTexts(earlier.text, since.text) }),
}

function isPairDraft(value: unknown): value is PairDraft {
  return isRecord(value) && typeof value.text === 'string'
}

/** What stands in a Pair's box. `me` is the person's seat in it. */
export function unsentInPair(me: string, pairId: PairId): Store<PairDraft> {
  return unsentIn(me, `pair ${pairId}`, PAIR_DRAFT)
}
