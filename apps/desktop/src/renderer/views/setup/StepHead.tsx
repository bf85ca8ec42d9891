import type { ReactNode } from 'react'
import { Icon, type IconName } from '../../components/Icon'

export function StepHead({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <header>
      <h1>{title}</h1>
      {children && <p className="soft">{children}</p>}
    </header>
  )
}

export function Line({ icon, children }: { icon: IconName; children: ReactNode }) {
  return (
    <li>
      <Icon name={icon} size={16} className={icon === 'check' ? 'ok' : 'hush'} />
      <span>{children}</span>
    </li>
  )
}
