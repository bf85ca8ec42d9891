import { DAY_MS } from '../../lib/durations'

// 32 days, which needs no calendar.
const DAYS_IN_MONTH = 32

/** A stretch of time as text search can tell it: the index filters by equality alone. */
export type Stretch = { month: number | undefined } | { day: number }

/** Texts from before they had these are given them bit by bit, the newest first. */
export const UNDATED: Stretch = { month: undefined }

export function timeFields(postedAt: number): { month: number; day: number } {
  const day = Math.floor(postedAt / DAY_MS)
  return { day, month: monthOf(day) }
}

/** The newest first: whole months, and single days where only a part of one is asked for. */
export function stretchesBetween(from: number, to: number): Stretch[] {
  const first = timeFields(from).day
  const stretches: Stretch[] = []
  for (let { day } = timeFields(to); day >= first; ) {
    const month = monthOf(day)
    const isWhole = monthOf(day + 1) > month && month * DAYS_IN_MONTH >= first
    stretches.push(isWhole ? { month } : { day })
    day -= isWhole ? DAYS_IN_MONTH : 1
  }
  return stretches
}

export function startOfMonth(month: number): number {
  return month * DAYS_IN_MONTH * DAY_MS
}

/** The newest first. */
export function daysOf(month: number): Stretch[] {
  const lastDay = (month + 1) * DAYS_IN_MONTH - 1
  return Array.from({ length: DAYS_IN_MONTH }, (_, index) => ({ day: lastDay - index }))
}

/** For a search without an end: next month too, for what is posted while it stays open. */
export function openEnd(now: number): number {
  return startOfMonth(timeFields(now).month + 2) - 1
}

function monthOf(day: number): number {
  return Math.floor(day / DAYS_IN_MONTH)
}
