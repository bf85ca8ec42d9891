import { isRecord } from './isRecord'

/** For readers who pay for each word: a list's items lose their empty lists. What was asked for itself stays. */
export function withoutEmptyLists(value: unknown, isItem = false): unknown {
  if (Array.isArray(value)) return value.map((item) => withoutEmptyLists(item, true))
  if (!isRecord(value)) return value
  const isTold = (part: unknown) => !(isItem && Array.isArray(part) && part.length === 0)
  return Object.fromEntries(
    Object.entries(value).flatMap(([name, part]) => (isTold(part) ? [[name, withoutEmptyLists(part, isItem)]] : [])),
  )
}
