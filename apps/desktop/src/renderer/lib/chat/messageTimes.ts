// Making a format costs far more than using it, and every message shows a time.
const TIME_OF_DAY = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })
const IN_FULL = new Intl.DateTimeFormat(undefined, { dateStyle: 'full', timeStyle: 'short' })

export function timeOfDay(at: number): string {
  return TIME_OF_DAY.format(at)
}

/** Without AM or PM, to fit where the face would be. */
export function gutterTime(at: number): string {
  const parts = TIME_OF_DAY.formatToParts(at).filter(({ type }) => type !== 'dayPeriod')
  return parts
    .map(({ value }) => value)
    .join('')
    .trim()
}

export function fullTime(at: number): string {
  return IN_FULL.format(at)
}
