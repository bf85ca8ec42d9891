import { counted } from '../words/format'
import { nameList } from './nameList'

/** The room names only the first few of those who reacted. */
export function reactedBy(names: readonly string[], count: number, emoji: string): string {
  const unnamed = count - names.length
  const who = unnamed > 0 ? `${names.join(', ')} and ${counted(unnamed, 'other')}` : nameList(names)
  return `${who} reacted with ${emoji}`
}
