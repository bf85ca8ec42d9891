import { Switch } from '@base-ui/react/switch'
import type { MouseEvent } from 'react'
import { usePick } from '../lib/react/usePick'
import { useFieldNaming } from './Field'
import './Choice.css'

interface OnOffProps {
  on: boolean
  onChange: (on: boolean) => void
  disabled?: boolean
}

/** Stands in a `Field`, which names it. */
export function OnOff({ on, onChange, disabled }: OnOffProps) {
  const pick = usePick(on, onChange)
  return (
    <Switch.Root
      {...useFieldNaming({})}
      className="choice"
      checked={on}
      onCheckedChange={(next) => pick(next)}
      disabled={disabled}
    >
      <Segment label="On" isChosen={on} pickAgain={() => pick(on)} />
      <Segment label="Off" isChosen={!on} pickAgain={() => pick(on)} />
    </Switch.Root>
  )
}

function Segment({ label, isChosen, pickAgain }: { label: string; isChosen: boolean; pickAgain: () => void }) {
  function keep(event: MouseEvent) {
    if (!isChosen) return
    // Pressing "On" while it is on must not turn it off.
    event.stopPropagation()
    pickAgain()
  }
  return (
    <span className="segment" data-checked={isChosen || undefined} onClickCapture={keep} aria-hidden>
      {label}
    </span>
  )
}
