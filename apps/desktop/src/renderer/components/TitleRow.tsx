import type { ReactNode } from 'react'
import { classes } from './classes'
import { Icon, type IconName } from './Icon'
import './TitleRow.css'

interface TitleRowProps {
  title: ReactNode
  icon?: IconName
  /** Before the title, such as a back button or a face. */
  lead?: ReactNode
  /** Right after the title, such as tabs. */
  beside?: ReactNode
  ruled?: boolean
  className?: string
  /** The buttons at the right end. */
  children?: ReactNode
}

/** The head of a view, a drawer or a pane: level with the sidebar's top in every column. */
export function TitleRow({ title, icon, lead, beside, ruled, className, children }: TitleRowProps) {
  return (
    <header className={classes('bar', className)} data-ruled={ruled || undefined}>
      {lead}
      <h1>
        {icon && <Icon name={icon} size={16} />}
        <span className="cut">{title}</span>
      </h1>
      {beside}
      <span className="grow" />
      {children}
    </header>
  )
}
