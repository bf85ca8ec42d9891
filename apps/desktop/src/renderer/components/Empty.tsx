import type { ReactNode } from 'react'
import { VellMascot } from '../characters/VellMascot'
import './Empty.css'

interface EmptyProps {
  /** The next step: a button or two. */
  action?: ReactNode
  size?: number
  /** One line that says what belongs here. */
  children: ReactNode
}

export function Empty({ action, size = 36, children }: EmptyProps) {
  return (
    <div className="empty">
      <VellMascot size={size} still />
      <p>{children}</p>
      {action && <div className="empty-action">{action}</div>}
    </div>
  )
}
