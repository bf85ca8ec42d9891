import type { Index } from '../store/catalog'
import type { SearchRead } from '../store/search'
import type { KeyRange } from '../store/store'
import type { Json } from '../values/json'
import { AFTER_ALL, keyOf } from '../values/keys'

export type Bound = { type: 'Eq' | 'Gt' | 'Gte' | 'Lt' | 'Lte'; fieldPath: string; value: Json }

/** A stretch of one index. All its keys begin with `prefix`, the part that its equalities fix. */
export type IndexRange = KeyRange & { indexNumber: number; prefix: string; search?: SearchRead }

export function rangeOf(index: Index, bounds: Bound[]): IndexRange {
  const equalities = bounds.filter((bound) => bound.type === 'Eq')
  const prefix = equalities.map((bound, place) => keyFor(index, place, bound)).join('')
  const range = wholeRange(index.number, prefix)
  for (const bound of bounds) {
    if (bound.type === 'Eq') continue
    const key = prefix + keyFor(index, equalities.length, bound)
    if (bound.type === 'Gte') range.from = key
    else if (bound.type === 'Gt') range.from = key + AFTER_ALL
    else if (bound.type === 'Lt') range.to = key
    else range.to = key + AFTER_ALL
  }
  return range
}

export function wholeRange(indexNumber: number, prefix = ''): IndexRange {
  return { indexNumber, prefix, from: prefix, to: prefix + AFTER_ALL }
}

function keyFor(index: Index, place: number, { fieldPath, value }: Bound): string {
  if (index.fields[place] !== fieldPath) {
    throw new Error(`A range on ${index.name} must follow its fields in order: "${fieldPath}" is out of place.`)
  }
  return keyOf(value)
}
