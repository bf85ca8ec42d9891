/*
 * Files each reader's ranges under the index number and the equality prefix, so that a written key
 * finds whose results it may change. `remove` must get the ranges that `add` got, because it looks
 * up the entries by them.
 */
import { mayFind } from '../store/search'
import type { WrittenKey } from '../store/store'
import type { IndexRange } from '../transaction/ranges'

/** Who has read a given key. Ranges are grouped by what their equalities fix, so a key finds them by look-up. */
export class Readers<Reader> {
  private readonly byIndex = new Map<number, Map<string, Map<Reader, IndexRange[]>>>()

  add(reader: Reader, ranges: IndexRange[]): void {
    for (const range of ranges) {
      const byPrefix = entry(this.byIndex, range.indexNumber, () => new Map())
      const readers = entry(byPrefix, range.prefix, () => new Map())
      entry(readers, reader, (): IndexRange[] => []).push(range)
    }
  }

  remove(reader: Reader, ranges: IndexRange[]): void {
    for (const { indexNumber, prefix } of ranges) {
      const byPrefix = this.byIndex.get(indexNumber)
      const readers = byPrefix?.get(prefix)
      // This takes all of the reader's ranges under the prefix at once, so a second range with the
      // same prefix finds nothing left to do.
      readers?.delete(reader)
      if (readers?.size === 0) byPrefix?.delete(prefix)
    }
  }

  of({ indexNumber, parts, texts = [] }: WrittenKey): Reader[] {
    const byPrefix = this.byIndex.get(indexNumber)
    if (!byPrefix?.size) return []
    const key = parts.join('')
    const found: Reader[] = []
    const covers = ({ from, to, search }: IndexRange) =>
      search ? texts.some((text) => mayFind(search, text)) : from <= key && key < to
    let prefix = ''
    // A key with the parts `a` and `b` tries the prefixes ``, `a` and `ab`; a range without
    // equalities is found under the first. A reader with covering ranges under two prefixes is
    // listed twice.
    for (const part of ['', ...parts]) {
      prefix += part
      for (const [reader, ranges] of byPrefix.get(prefix) ?? []) {
        if (ranges.some(covers)) found.push(reader)
      }
    }
    return found
  }
}

function entry<Key, Value>(map: Map<Key, Value>, key: Key, make: () => NoInfer<Value>): Value {
  const value = map.get(key) ?? make()
  map.set(key, value)
  return value
}
