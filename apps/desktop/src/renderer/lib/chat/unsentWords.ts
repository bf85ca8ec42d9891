import { isRecord } from '@varlo/protocol/isRecord'
import { type BoxKind, joinTexts, unsentIn } from '../preferences/unsent'
import type { Store } from '../react/store'
import { type SentAs, sentAs } from './sentAs'

/** What stands in a box that keeps its words until the room has taken them. Whoever changes them leaves `sentAs` out. */
export interface Words {
  text: string
  /** Given with their first try. */
  sentAs?: SentAs
}

export const NO_WORDS: Words = { text: '' }

const WORDS: BoxKind<Words> = {
  empty: NO_WORDS,
  isEmpty: ({ text }) => text === '',
  // Earlier builds kept the text alone.
  read: (stored) => (typeof stored === 'string' ? { text: stored } : isWords(stored) ? stored : undefined),
  join: (earlier, since) => ({ text: joinTexts(earlier.text, since.text) }),
}

function isWords(value: unknown): value is Words {
  return isRecord(value) && typeof value.text === 'string'
}

export function unsentWords(writer: string, place: string): Store<Words> {
  return unsentIn(writer, place, WORDS)
}

/** Keeps the key with the words before they go out, since the window may close before their answer comes. */
export function keyToSend(unsent: Store<Words>, content: string, files?: { storageId: string }[]): string {
  const { text, sentAs: before } = unsent.read()
  const sent = sentAs(content, before, files)
  unsent.write({ text, sentAs: sent })
  return sent.key
}
