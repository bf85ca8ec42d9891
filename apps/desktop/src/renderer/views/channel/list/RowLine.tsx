import { DayDivider, NewDivider } from '../../../components/chat/Dividers'
import { dayLabel } from '../../../lib/chat'
import { useToday } from '../../../lib/react/useToday'
import { type ChannelRow, timeOf } from './callRows'

/** The line above a row that starts a day, or what is new. */
export function RowLine({ row }: { row: ChannelRow }) {
  const isNew = 'message' in row && row.startsNew === true
  if (row.startsDay) return <DayLine at={timeOf(row)} isNew={isNew} />
  return isNew && <NewDivider />
}

function DayLine({ at, isNew }: { at: number; isNew: boolean }) {
  useToday()
  const day = dayLabel(at)
  return isNew ? <NewDivider day={day} /> : <DayDivider day={day} />
}
