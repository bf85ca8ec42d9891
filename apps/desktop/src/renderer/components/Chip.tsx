import type { ComponentProps } from 'react'
import { classes } from './classes'
import { Icon, type IconName } from './Icon'
import './Chip.css'

/** A fact in a pill. Amber only when a person is needed, or a limit has lowered something. */
export function Chip({
  icon,
  amber,
  className,
  children,
  ...rest
}: ComponentProps<'span'> & { icon?: IconName; amber?: boolean }) {
  return (
    <span {...rest} className={classes('chip', className)} data-amber={amber || undefined}>
      {icon && <Icon name={icon} size={12} />}
      {children}
    </span>
  )
}

/** A quiet word beside a name. */
export function Tag({ boxed, className, ...rest }: ComponentProps<'span'> & { boxed?: boolean }) {
  return <span {...rest} className={classes('tag', className)} data-boxed={boxed || undefined} />
}
