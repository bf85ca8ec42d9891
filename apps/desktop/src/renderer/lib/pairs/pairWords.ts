import { nameList } from '../chat/nameList'
import type { Pair } from '../room/records'
import { counted } from '../words/format'
import { hasEnded, isAlone, pairTitle } from './pairRules'

export const PAIR_PRIVACY = 'Each side sees only names, pictures and run labels, never an email or a team.'

/** Within a sentence. */
export function thePair(pair: Pick<Pair, 'people'>): string {
  return isAlone(pair) ? 'the Pair' : `the Pair with ${pairTitle(pair)}`
}

export function rowLine(pair: Pick<Pair, 'runs' | 'endedAt'>): string {
  const [first, second] = pair.runs
  if (hasEnded(pair)) return 'Ended'
  if (!first) return 'No live runs'
  return second ? `${pair.runs.length} live runs` : `${first.label} live`
}

export function liveLine({ runs }: Pick<Pair, 'runs'>): string {
  return runs.length === 0 ? 'No live runs' : `${counted(runs.length, 'run')} live`
}

export function pairEndedLine(pair: Pick<Pair, 'endedAt' | 'endReason'>): string | undefined {
  if (!hasEnded(pair)) return undefined
  return pair.endReason === 'too_few_people'
    ? 'This Pair ended when only one person remained. History is read-only.'
    : 'This Pair has ended. History is read-only.'
}

export function notDeliveredLine(labels: readonly string[]): string | undefined {
  return labels.length === 0 ? undefined : `${nameList(labels)} missed this message (inbox full). Posted to the Pair.`
}

/** "Claude Code" of "Claude Code 2 (Ana)". */
export function harnessOfLabel(label: string): string {
  return label.replace(/( \d+)? \(.*\)$/, '')
}
