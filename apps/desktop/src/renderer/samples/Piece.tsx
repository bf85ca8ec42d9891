/*
 * Frames samples under a heading that also names the group for screen readers, and lines them up
 * inside.
 */
import type { ReactNode } from 'react'

export function Piece({ title, children }: { title: string; children: ReactNode }) {
  return (
    <fieldset className="samples-piece" aria-label={title}>
      <h2>{title}</h2>
      {children}
    </fieldset>
  )
}

export function LineUp({ children }: { children: ReactNode }) {
  return <div className="samples-line">{children}</div>
}
