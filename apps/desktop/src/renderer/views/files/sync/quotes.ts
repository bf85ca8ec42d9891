import { comparable } from '@varlo/backend/lib/comparable'
import { visibleText } from '@varlo/backend/lib/visibleText'

export type EditingMode = 'rich' | 'source'

export interface QuoteAnchor {
  id: string
  quote: string
  prefix?: string
  suffix?: string
}

/** Where in a comparable text the quote stands: of several places the first whose surroundings fit best, else -1. */
export function pickOccurrence(text: string, quote: string, prefix = '', suffix = ''): number {
  const [wanted, before, after] = [comparable(quote), comparable(prefix), comparable(suffix)]
  if (wanted === '') return -1
  const fullScore = Number(before !== '') + Number(after !== '')
  let best = { at: -1, score: -1 }
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + 1)) {
    const end = at + wanted.length
    const fitsBefore = before !== '' && text.endsWith(before, text[at - 1] === ' ' ? at - 1 : at)
    const fitsAfter = after !== '' && text.startsWith(after, text[end] === ' ' ? end + 1 : end)
    const score = Number(fitsBefore) + Number(fitsAfter)
    if (score === fullScore) return at
    if (score > best.score) best = { at, score }
  }
  return best.at
}

export function foundInSource(source: string, anchors: readonly QuoteAnchor[]): string[] {
  if (anchors.length === 0) return []
  const shown = comparable(visibleText(source))
  return anchors.filter(({ quote }) => shown.includes(comparable(quote))).map(({ id }) => id)
}

/** Only the view that shows counts: the other may hold an older text. */
export function foundReporter(deliver: (ids: string[]) => void) {
  let mode: EditingMode = 'rich'
  let lastKey: string | undefined
  return {
    setMode(next: EditingMode): void {
      if (next !== mode) lastKey = undefined
      mode = next
    },
    found(from: EditingMode, ids: string[]): void {
      const key = ids.toSorted().join(',')
      if (from !== mode || key === lastKey) return
      lastKey = key
      deliver(ids)
    },
  }
}
