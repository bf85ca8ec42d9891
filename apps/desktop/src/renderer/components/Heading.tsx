import type { ReactNode } from 'react'
import './Heading.css'

interface HeadingProps {
  /** Small `IconButton`s, always visible. */
  actions?: ReactNode
  id?: string
  children: ReactNode
}

/** The small, muted heading over a group of rows. */
export function Heading({ actions, id, children }: HeadingProps) {
  return (
    <div className="heading">
      <h2 id={id}>{children}</h2>
      {actions}
    </div>
  )
}
