import type { ReactNode } from 'react'
import { classes } from './classes'
import './Heading.css'

interface HeadingProps {
  /** Small `IconButton`s, always visible. */
  actions?: ReactNode
  id?: string
  className?: string
  children: ReactNode
}

/** The small, muted heading over a group of rows. */
export function Heading({ actions, id, className, children }: HeadingProps) {
  return (
    <div className={classes('heading', className)}>
      <h2 id={id}>{children}</h2>
      {actions}
    </div>
  )
}
