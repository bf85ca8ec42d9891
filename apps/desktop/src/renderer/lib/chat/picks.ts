import type { MentionPick } from '@varlo/backend/lib/mentions'
import type { MentionOption } from './mentionOptions'

/** The selection just before a change of the text, and the caret just after it. */
export interface TextChange {
  start: number
  end: number
  caret: number
}

/** The stretch of the old text that a change replaced. */
type Edit = { from: number; to: number }

/** Only `change` tells which of two equal mentions a deletion took; without it the texts are compared. */
export function shiftPicks(
  picks: readonly MentionPick[],
  before: string,
  after: string,
  change?: TextChange,
): MentionPick[] {
  if (picks.length === 0) return []
  const { from, to } = (change && replaced(before, after, change)) ?? difference(before, after)
  return picks
    .filter(({ start, name }) => start + name.length + 1 <= from || start >= to)
    .map((pick) => (pick.start >= to ? { ...pick, start: pick.start + after.length - before.length } : pick))
    .filter(({ start, name }) => after.startsWith(`@${name}`, start))
}

export function addPick(
  picks: readonly MentionPick[],
  before: string,
  after: string,
  start: number,
  option: MentionOption,
): MentionPick[] {
  // Picking anew over a label that stays the same must not leave the earlier pick standing there.
  const others = shiftPicks(picks, before, after).filter((pick) => pick.start !== start)
  if (option.kind === 'everyone') return others
  const { name } = option
  const pick: MentionPick =
    option.kind === 'run'
      ? { start, memberId: option.runId, name, run: true }
      : { start, memberId: option.memberId, name }
  return [...others, pick].sort((one, other) => one.start - other.start)
}

/** Nothing when the change doesn't explain the new text, as after an undo. */
export function replaced(before: string, after: string, { start, end, caret }: TextChange): Edit | undefined {
  const growth = after.length - before.length
  let edit = { from: start, to: end }
  if (start === end && growth < 0) edit = caret < start ? { from: caret, to: end } : { from: start, to: start - growth }
  const { from, to } = edit
  if (from < 0 || to > before.length || to - from + growth < 0) return undefined
  const fits = after.startsWith(before.slice(0, from)) && after.slice(to + growth) === before.slice(to)
  return fits ? edit : undefined
}

function difference(before: string, after: string): Edit {
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before[head] === after[head]) head++
  let tail = 0
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  return { from: head, to: before.length - tail }
}
