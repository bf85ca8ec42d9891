import type { Pair, PairMessage } from '../room/records'
import { MINUTE } from '../words/format'
import { isYou } from './pairRules'

const TOGETHER_MS = 5 * MINUTE

export function authorKey({ from }: PairMessage): string {
  return `${from.kind}:${from.id ?? from.name}`
}

export function continuesFrom(before: PairMessage | undefined, message: PairMessage): boolean {
  return before !== undefined && authorKey(before) === authorKey(message) && message.at - before.at < TOGETHER_MS
}

/** A harness speaks for itself, also in the person's own Pair. */
export function isOwnMessage({ people }: Pick<Pair, 'people'>, { from }: PairMessage): boolean {
  return from.kind === 'person' && from.id === people.find(isYou)?.id
}
