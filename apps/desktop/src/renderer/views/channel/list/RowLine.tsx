import { DayDivider, NewDivider } from '../../../components/chat/Dividers'
import { dayLabel } from '../../../lib/chat'
import { type ChannelRow, timeOf } from './callRows'

/** The line above a row that starts a day, or what is new. */
export function RowLine({ row }: { row: ChannelRow }) {
  const day = row.startsDay ? dayLabel(timeOf(row)) : undefined
  if ('message' in row && row.startsNew) return <NewDivider day={day} />
  return day && <DayDivider day={day} />
}
