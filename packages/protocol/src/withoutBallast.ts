import { isRecord } from './isRecord'

/** How a member looks. */
const LOOKS = ['character', 'avatarUrl']
/** A canvas's shapes. Whoever changes one saves it whole. */
const SHAPES = 'elements'

/** For readers who pay for each word: no member's looks, and no empty lists in a list's items. */
export function withoutBallast(value: unknown, isItem = false): unknown {
  if (Array.isArray(value)) return value.map((item) => withoutBallast(item, true))
  if (!isRecord(value)) return value
  const isTold = ([name, part]: [string, unknown]) =>
    !LOOKS.includes(name) && !(isItem && Array.isArray(part) && part.length === 0)
  const parts = Object.entries(value).filter(isTold)
  return Object.fromEntries(parts.map(([name, part]) => [name, name === SHAPES ? part : withoutBallast(part, isItem)]))
}
