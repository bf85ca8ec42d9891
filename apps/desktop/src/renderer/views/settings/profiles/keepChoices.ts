import { DAY, span } from '../../../lib/words/format'

export const KEEP_CHOICES = [DAY, 7 * DAY, 30 * DAY]

/** What the dialog offers, and the length it sends. `longestMs` is the chosen machine's, if one is chosen. */
export function keepChoices(pickedMs: number, longestMs = Number.POSITIVE_INFINITY) {
  if (longestMs <= 0) return { options: [], keepForMs: pickedMs }
  const fitting = KEEP_CHOICES.filter((ms) => ms <= longestMs)
  const options = (fitting.length > 0 ? fitting : [longestMs]).map((ms) => ({ value: String(ms), label: span(ms) }))
  return { options, keepForMs: Math.min(pickedMs, longestMs) }
}
