import { HOUR } from '../../lib/words/format'

const MORNING_HOUR = 9

export const SNOOZE_CHOICES = [
  { label: 'In 1 hour', until: (now: number) => now + HOUR },
  { label: 'Tomorrow morning', until: tomorrowMorning },
  { label: 'Next week', until: nextWeek },
]

export function tomorrowMorning(now: number): number {
  return morningIn(1, now)
}

/** The next Monday, which on a Monday is a week away. */
export function nextWeek(now: number): number {
  return morningIn((8 - new Date(now).getDay()) % 7 || 7, now)
}

// By the calendar, not by 24 hours: a day can be an hour shorter or longer.
function morningIn(days: number, now: number): number {
  const today = new Date(now)
  return new Date(today.getFullYear(), today.getMonth(), today.getDate() + days, MORNING_HOUR).getTime()
}
