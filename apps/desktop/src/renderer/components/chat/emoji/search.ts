import { oneEmoji } from '../../../lib/chat/emojiOnly'
import { ALL } from './table'

export function emojiName(emoji: string): string | undefined {
  return ALL.find(([known]) => known === emoji)?.[1]
    .split(' ', 2)
    .join(' ')
}

/** Every word of the query must start a word of the entry. Entries that begin with its first word come first. */
export function searchEmoji(query: string, limit = 48): string[] {
  const typed = query.toLowerCase().match(/\S+/g)
  if (!typed) return []
  const matches = ALL.filter(([, words]) => typed.every((start) => ` ${words}`.includes(` ${start}`)))
  const rank = (words: string) => (words.startsWith(typed[0]) ? 0 : 1)
  return matches
    .sort(([, one], [, other]) => rank(one) - rank(other))
    .slice(0, limit)
    .map(([emoji]) => emoji)
}

/** Any emoji that was typed or pasted is offered as it is, also one that the table lacks. */
export function emojiMatches(query: string): string[] {
  const typed = oneEmoji(query)
  return [...new Set([...(typed ? [typed] : []), ...searchEmoji(query)])]
}
