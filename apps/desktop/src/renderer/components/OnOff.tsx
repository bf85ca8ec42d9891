import { Switch } from '@base-ui/react/switch'
import type { MouseEvent } from 'react'
import { useFieldNaming } from './Field'
import './Choice.css'

interface OnOffProps {
  on: boolean
  onChange: (on: boolean) => void
  disabled?: boolean
}

/** Stands in a `Field`, which names it. */
export function OnOff({ on, onChange, disabled }: OnOffProps) {
  return (
    <Switch.Root
      {...useFieldNaming({})}
      className="choice"
      checked={on}
      onCheckedChange={(next) => onChange(next)}
      disabled={disabled}
    >
      <Segment label="On" isChosen={on} />
      <Segment label="Off" isChosen={!on} />
    </Switch.Root>
  )
}

function Segment({ label, isChosen }: { label: string; isChosen: boolean }) {
  // Pressing "On" while it is on must not turn it off.
  const keep = (event: MouseEvent) => isChosen && event.stopPropagation()
  return (
    <span className="segment" data-checked={isChosen || undefined} onClickCapture={keep} aria-hidden>
      {label}
    </span>
  )
}
