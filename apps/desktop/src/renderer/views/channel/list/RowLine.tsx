import { DayDivider, NewDivider } from '../../../components/chat/Dividers'
import { dayLabel } from '../../../lib/chat'
import type { TimelineRow } from './timeline'

/** The line above a message that starts a day, or what is new. */
export function RowLine({ row: { message, startsDay, startsNew } }: { row: TimelineRow }) {
  const day = startsDay ? dayLabel(message.postedAt) : undefined
  if (startsNew) return <NewDivider day={day} />
  return day && <DayDivider day={day} />
}
