import type { ComponentProps, ReactNode } from 'react'
import { classes } from './classes'
import { Icon, type IconName } from './Icon'
import './Row.css'

interface RowProps extends ComponentProps<'button'> {
  icon?: IconName
  /** Stands where the icon would, such as a face. */
  lead?: ReactNode
  /** One mark at the end: a `Badge`, a `Dot`, a `Tag`. */
  end?: ReactNode
  current?: boolean
  /** `unread` is bold and bright; `quiet` is for rows that fold or add. */
  tone?: 'unread' | 'quiet'
  tall?: boolean
}

/** A line of a list that leads somewhere. */
export function Row({ icon, lead, end, current, tone, tall, className, children, ...rest }: RowProps) {
  return (
    <button
      type="button"
      aria-current={current ? 'page' : undefined}
      {...rest}
      className={classes('row', className)}
      data-tone={tone}
      data-tall={tall || undefined}
    >
      {icon ? <Icon name={icon} size={16} /> : lead}
      <span className="grow cut">{children}</span>
      {end}
    </button>
  )
}
