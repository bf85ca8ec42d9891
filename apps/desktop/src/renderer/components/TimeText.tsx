import { useToday } from '../lib/react/useToday'
import { formatTime } from '../lib/words/format'

/** "3:07 PM", and from midnight on with its day. */
export function TimeText({ at }: { at: number }) {
  useToday()
  return formatTime(at)
}
