import type { ReactNode } from 'react'
import './Badge.css'

/** A count. `label` is read in its place, such as "2 mentions" for "@2". */
export function Badge({ urgent, label, children }: { urgent?: boolean; label?: string; children: ReactNode }) {
  return (
    <span className="badge" data-urgent={urgent || undefined} {...namedAs(label)}>
      {children}
    </span>
  )
}

/** Amber: something here needs a person. */
export function Dot({ label }: { label?: string }) {
  return <span className="dot" {...namedAs(label)} />
}

function namedAs(label: string | undefined) {
  return label ? { role: 'img', 'aria-label': label } : {}
}
