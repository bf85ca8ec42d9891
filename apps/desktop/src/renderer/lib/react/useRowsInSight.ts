import { type UIEvent, useState } from 'react'

// Moving in steps, the rows are drawn anew only every few lines of scrolling.
const STEP_ROWS = 5

interface Rows {
  count: number
  rowHeight: number
  /** The most that the scrolling box shows at once. */
  boxHeight: number
  /** How many are drawn beyond each edge, so that quick scrolling and the Tab key find them there. */
  spare: number
}

/** For a long list of equally tall rows: which to draw, and the padding that stands for the others. */
export function useRowsInSight({ count, rowHeight, boxHeight, spare }: Rows) {
  const [top, setTop] = useState(0)
  const drawn = Math.ceil(boxHeight / rowHeight) + STEP_ROWS + 2 * spare
  const first = Math.max(0, Math.min(top - spare, count - drawn))
  const end = Math.min(count, first + drawn)
  return {
    first,
    end,
    padding: { paddingTop: first * rowHeight, paddingBottom: (count - end) * rowHeight },
    onScroll: ({ currentTarget }: UIEvent) =>
      setTop(Math.floor(currentTarget.scrollTop / rowHeight / STEP_ROWS) * STEP_ROWS),
  }
}
