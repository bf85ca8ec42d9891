const MINUTE_MS = 60_000
const DAY_MS = 24 * 60 * MINUTE_MS
const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday']
// The 29th of February can be eight years away.
const MAX_DAYS_AHEAD = 8 * 366

export type CronSchedule =
  | { type: 'interval'; seconds?: number; minutes?: number; hours?: number }
  | { type: 'cron'; cron: string }
  | {
      type: 'hourly' | 'daily' | 'weekly' | 'monthly'
      minuteUTC?: number
      hourUTC?: number
      day?: number
      dayOfWeek?: string
    }

/** The first time after `now` at which a cron is due; `Infinity` when it never is. */
export function nextCronTime(schedule: CronSchedule, now: number): number {
  if (schedule.type === 'interval') {
    const { seconds = 0, minutes = 0, hours = 0 } = schedule
    return now + (seconds + minutes * 60 + hours * 3600) * 1000
  }
  if (schedule.type === 'cron') return nextMatch(schedule.cron, now)
  const { minuteUTC = 0, hourUTC = '*', day = '*', dayOfWeek } = schedule
  return nextMatch(`${minuteUTC} ${hourUTC} ${day} * ${dayOfWeek ? WEEKDAYS.indexOf(dayOfWeek) : '*'}`, now)
}

function nextMatch(expression: string, now: number): number {
  const [minute = '*', hour = '*', day = '*', month = '*', weekday = '*'] = expression.trim().split(/\s+/)
  const isDueOn = (date: Date) => {
    const isDay = matches(day, date.getUTCDate(), 1)
    const isWeekday = matches(weekday, date.getUTCDay(), 0) || (date.getUTCDay() === 0 && /\b7$/.test(weekday))
    // Where both are given, either will do: so cron has always read them.
    const isEither = day === '*' || weekday === '*' ? isDay && isWeekday : isDay || isWeekday
    return isEither && matches(month, date.getUTCMonth() + 1, 1)
  }
  let time = startOfNext(MINUTE_MS, now)
  while (time < now + MAX_DAYS_AHEAD * DAY_MS) {
    const date = new Date(time)
    if (!isDueOn(date)) time = startOfNext(DAY_MS, time)
    else if (!matches(hour, date.getUTCHours(), 0)) time = startOfNext(60 * MINUTE_MS, time)
    else if (!matches(minute, date.getUTCMinutes(), 0)) time += MINUTE_MS
    else return time
  }
  return Infinity
}

function startOfNext(unitMs: number, time: number): number {
  return (Math.floor(time / unitMs) + 1) * unitMs
}

function matches(field: string, value: number, least: number): boolean {
  return field.split(',').some((part) => {
    const [, from, to, step] = /^(?:\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/.exec(part) ?? unreadable(field)
    const first = Number(from ?? least)
    const last = Number(to ?? (from && !step ? from : Infinity))
    return value >= first && value <= last && (value - first) % Number(step ?? 1) === 0
  })
}

function unreadable(field: string): never {
  throw new Error(`The cron field "${field}" can't be read: use numbers, *, ranges, lists and steps.`)
}
