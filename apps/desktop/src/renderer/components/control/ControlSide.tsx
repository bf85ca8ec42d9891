import type { ReactNode } from 'react'
import { type Rail, RailClose } from '../work/Rail'
import './control.css'

/** The open rail beside a shared screen. In a narrow window it lies over the screen, inside their common parent. */
export function ControlSide({ label, rail, children }: { label: string; rail: Rail; children: ReactNode }) {
  return (
    <aside className="control-side" aria-label={label}>
      <RailClose rail={rail} />
      {children}
    </aside>
  )
}
