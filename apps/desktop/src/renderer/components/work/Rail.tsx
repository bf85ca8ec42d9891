import { useState } from 'react'
import { useNarrowWindow } from '../../lib/react/narrowWindow'
import { Badge } from '../Badge'
import { Button } from '../Button'
import { IconButton } from '../IconButton'
import { Tip } from '../Tip'

const SHOW = 'Show suggestions and activity'

export interface Rail {
  open: boolean
  toggle: () => void
  /** Each of the two buttons goes when it is pressed, so the other one takes the focus. */
  wasToggled: boolean
}

/** A screen's side panel follows the window's width and `isOpenByDefault` until the person opens or folds it. */
export function useRail(isOpenByDefault = true): Rail {
  const isNarrow = useNarrowWindow()
  const [chosen, setChosen] = useState<boolean>()
  const open = chosen ?? (isOpenByDefault && !isNarrow)
  return { open, toggle: () => setChosen(!open), wasToggled: chosen !== undefined }
}

interface RailToggleProps {
  rail: Rail
  /** How many things wait in the rail. */
  waiting: number
  urgent?: boolean
  label?: string
}

export function RailToggle({ rail, waiting, urgent, label = 'Suggestions' }: RailToggleProps) {
  if (rail.open) return null
  return (
    <Tip label={SHOW}>
      <Button
        variant="quiet"
        icon="suggest"
        aria-label={waiting > 0 ? `${SHOW}, ${waiting} waiting` : SHOW}
        autoFocus={rail.wasToggled}
        onClick={rail.toggle}
      >
        {label}
        {waiting > 0 && <Badge urgent={urgent}>{waiting}</Badge>}
      </Button>
    </Tip>
  )
}

export function RailClose({ rail }: { rail: Rail }) {
  return (
    <IconButton
      small
      icon="close"
      label="Hide suggestions and activity"
      autoFocus={rail.wasToggled}
      onClick={rail.toggle}
    />
  )
}
