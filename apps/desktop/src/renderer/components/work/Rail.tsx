import { useState, useSyncExternalStore } from 'react'
import { Badge } from '../Badge'
import { Button } from '../Button'
import { IconButton } from '../IconButton'
import { Tip } from '../Tip'

const NARROW = '(max-width: 1099px)'
const SHOW = 'Show suggestions and activity'

/** A screen's side panel follows the window's width and `isOpenByDefault` until the person opens or folds it. */
export function useRail(isOpenByDefault = true): { open: boolean; toggle: () => void } {
  const isNarrow = useSyncExternalStore(followWidth, () => matchMedia(NARROW).matches)
  const [chosen, setChosen] = useState<boolean>()
  const open = chosen ?? (isOpenByDefault && !isNarrow)
  return { open, toggle: () => setChosen(!open) }
}

interface RailToggleProps {
  open: boolean
  onToggle: () => void
  /** How many things wait in the rail. */
  waiting: number
  urgent?: boolean
  label?: string
}

export function RailToggle({ open, onToggle, waiting, urgent, label = 'Suggestions' }: RailToggleProps) {
  if (open) return null
  return (
    <Tip label={SHOW}>
      <Button
        variant="quiet"
        icon="suggest"
        aria-label={waiting > 0 ? `${SHOW}, ${waiting} waiting` : SHOW}
        onClick={onToggle}
      >
        {label}
        {waiting > 0 && <Badge urgent={urgent}>{waiting}</Badge>}
      </Button>
    </Tip>
  )
}

export function RailClose({ onClose }: { onClose: () => void }) {
  return <IconButton small icon="close" label="Hide suggestions and activity" onClick={onClose} />
}

function followWidth(onChange: () => void): () => void {
  const query = matchMedia(NARROW)
  query.addEventListener('change', onChange)
  return () => query.removeEventListener('change', onChange)
}
