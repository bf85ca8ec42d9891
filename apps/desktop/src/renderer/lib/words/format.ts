import { DAY_MS as DAY, HOUR_MS as HOUR, MINUTE_MS as MINUTE, SECOND_MS } from '@varlo/backend/lib/durations'
import { harnessLabel } from '@varlo/backend/lib/harnesses'
import { dateFormat } from './dateFormat'

export { ACCESS_META } from '@varlo/backend/lib/accessWords'
export { HARNESS_LABELS } from '@varlo/backend/lib/harnesses'
export { span } from '@varlo/backend/lib/span'
export { ACCESS_LEVELS, accessRank } from '@varlo/protocol/scales'
export { DAY, HOUR, harnessLabel, MINUTE }

const JUST_NOW_MS = 45 * SECOND_MS

const timeOfDay = dateFormat({ hour: 'numeric', minute: '2-digit' })
const monthAndDay = dateFormat({ month: 'short', day: 'numeric' })

/** A running timer: "04:12", and "1:04:12" from an hour on. */
export function clock(since: number, now = Date.now()): string {
  const seconds = Math.max(0, Math.floor((now - since) / SECOND_MS))
  const hours = Math.floor(seconds / 3600)
  const rest = [Math.floor(seconds / 60) % 60, seconds % 60].map((part) => String(part).padStart(2, '0')).join(':')
  return hours > 0 ? `${hours}:${rest}` : rest
}

export function timeLeft(until: number, now = Date.now()): string {
  const left = until - now
  if (left <= 0) return 'expired'
  if (left >= HOUR) return `${days(left)} left`
  return `${Math.max(1, Math.round(left / MINUTE))} min left`
}

/** "3:07 PM" today, "Mar 4, 3:07 PM" on any other day. */
export function formatTime(timestamp: number, now = Date.now()): string {
  const time = timeOfDay().format(timestamp)
  const isToday = new Date(timestamp).toDateString() === new Date(now).toDateString()
  return isToday ? time : `${formatDay(timestamp)}, ${time}`
}

/** "Mar 4". */
export function formatDay(timestamp: number): string {
  return monthAndDay().format(timestamp)
}

/** "now", "3m", "2h", "5d". */
export function ago(timestamp: number, now = Date.now()): string {
  const age = now - timestamp
  if (age < JUST_NOW_MS) return 'now'
  if (age < HOUR) return `${Math.round(age / MINUTE)}m`
  return age < DAY ? `${Math.round(age / HOUR)}h` : `${Math.round(age / DAY)}d`
}

export function agoText(timestamp: number, now = Date.now()): string {
  const age = ago(timestamp, now)
  return age === 'now' ? 'just now' : `${age} ago`
}

/** A longest duration: "not allowed", "12 hours", "2 days". */
export function days(ms: number): string {
  if (ms <= 0) return 'not allowed'
  return ms >= DAY ? counted(Math.round(ms / DAY), 'day') : counted(Math.round(ms / HOUR), 'hour')
}

/** "1 day", "2 days". */
export function counted(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`
}

export function initials(name: string): string {
  // By code point: half of an emoji would show as a broken character.
  const [first, ...others] = (name.match(/\S+/g) ?? []).map((word) => [...word])
  if (!first) return '?'
  return [first[0], others.at(-1)?.[0] ?? first[1]].join('').toUpperCase()
}

interface NamedRun {
  harness: string
  a2a?: { agent: { name: string } }
  given?: { agent: { name: string } }
}

/** What to call a run everywhere: the agent that it went to, else its harness. */
export function runLabel(run: NamedRun): string {
  return run.a2a?.agent.name ?? run.given?.agent.name ?? harnessLabel(run.harness)
}

/** A run's own title, else "Codex run". */
export function runTitle(run: NamedRun & { title?: string }): string {
  return run.title ?? `${runLabel(run)} run`
}
