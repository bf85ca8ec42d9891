import type { Doc } from '../../_generated/dataModel'

// Until messages got numbers by the clock, `seq` counted them.

/** How many messages the Pair has. None is ever deleted. */
export function postedIn({ posted, seq }: Doc<'pairs'>): number {
  return posted ?? seq
}

/** A message's place among them, from 1. */
export function numberOf({ number, seq }: Pick<Doc<'pairMessages'>, 'number' | 'seq'>): number {
  return number ?? seq
}
