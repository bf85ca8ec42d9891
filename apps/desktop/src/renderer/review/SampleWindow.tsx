import type { ReactNode } from 'react'
import '../views/shell/shell.css'
import '../views/sidebar/sidebar.css'
import '../views/settings/settings.css'

interface SampleWindowProps {
  team: ReactNode
  rows?: ReactNode
  /** Under the rows. */
  foot?: ReactNode
  children: ReactNode
}

/** The shell's frame, which itself can't be drawn without a team. */
export function SampleWindow({ team, rows, foot, children }: SampleWindowProps) {
  return (
    <div className="window">
      <aside className="sidebar" aria-label="Sidebar">
        <div className="sidebar-top">{team}</div>
        <nav className="sidebar-list" aria-label="Places">
          {rows}
        </nav>
        {foot}
      </aside>
      <main className="main">{children}</main>
    </div>
  )
}
