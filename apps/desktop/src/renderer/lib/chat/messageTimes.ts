import { dateFormat } from '../words/dateFormat'

const hourAndMinute = dateFormat({ hour: 'numeric', minute: '2-digit' })
const inFull = dateFormat({ dateStyle: 'full', timeStyle: 'short' })

export function timeOfDay(at: number): string {
  return hourAndMinute().format(at)
}

/** Without AM or PM, to fit where the face would be. */
export function gutterTime(at: number): string {
  const parts = hourAndMinute()
    .formatToParts(at)
    .filter(({ type }) => type !== 'dayPeriod')
  return parts
    .map(({ value }) => value)
    .join('')
    .trim()
}

export function fullTime(at: number): string {
  return inFull().format(at)
}
