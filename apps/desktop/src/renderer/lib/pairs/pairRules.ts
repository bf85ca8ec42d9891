import type { Pair } from '../room/records'

type People = Pick<Pair, 'people'>

export function isYou({ you }: { you?: boolean }): boolean {
  return you === true
}

/** The person alone while nobody else has joined, so that there is always a face to draw. */
export function othersOf({ people }: People): Pair['people'] {
  const others = people.filter((person) => !isYou(person))
  return others.length > 0 ? others : people
}

export function hasEnded({ endedAt }: Pick<Pair, 'endedAt'>): boolean {
  return endedAt !== undefined
}

export function hasUnread(pair: Pair): boolean {
  return pair.unread > 0 && !hasEnded(pair)
}

export function isAlone({ people }: People): boolean {
  return people.every(isYou)
}

export function pairTitle(pair: People): string {
  if (isAlone(pair)) return 'Waiting for someone to join'
  const names = othersOf(pair).map(({ name }) => name)
  return names.length <= 2 ? names.join(' and ') : `${names.slice(0, 2).join(', ')} and ${names.length - 2} more`
}
