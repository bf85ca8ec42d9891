import type { ReactNode } from 'react'
import { Icon, type IconName } from '../../../components/Icon'
import { IconButton } from '../../../components/IconButton'
import './side.css'

interface SidePanelProps {
  label: string
  icon?: IconName
  /** Stands where the icon would, such as a back button. */
  lead?: ReactNode
  title: string
  /** Muted, after the title. */
  beside?: ReactNode
  closeLabel: string
  onClose: () => void
  /** For a panel that holds no messages. */
  narrow?: boolean
  children: ReactNode
}

export function SidePanel({ label, icon, lead, title, beside, closeLabel, onClose, narrow, children }: SidePanelProps) {
  return (
    <aside className="channel-side" aria-label={label} data-narrow={narrow || undefined}>
      <header>
        {icon ? <Icon name={icon} size={16} className="hush" /> : lead}
        <h2 className="cut">{title}</h2>
        <span className="hush grow cut">{beside}</span>
        <IconButton small icon="close" label={closeLabel} onClick={onClose} />
      </header>
      {children}
    </aside>
  )
}
