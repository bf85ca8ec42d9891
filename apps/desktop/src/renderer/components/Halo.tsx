import type { ReactNode } from 'react'
import './Halo.css'

/** A ring around a 40 px character that shows its state: amber waits, a turning arc works, a hairline idles. */
export function Halo({ state, children }: { state?: string; children: ReactNode }) {
  return (
    <span className="halo" data-state={state}>
      {children}
    </span>
  )
}
