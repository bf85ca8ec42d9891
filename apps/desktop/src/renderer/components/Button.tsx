import type { ComponentProps } from 'react'
import { classes } from './classes'
import { Icon, type IconName } from './Icon'
import { saysForGood } from './standing'
import { type PressProps, usePress } from './usePress'
import './Button.css'

export interface ButtonProps extends Omit<ComponentProps<'button'>, 'onClick'>, PressProps {
  /** One `primary` per group. `danger` has red words; `destroy` is solid red, only to confirm. Both are `forGood`. */
  variant?: 'plain' | 'primary' | 'quiet' | 'danger' | 'destroy'
  small?: boolean
  icon?: IconName
  /** Lets a quiet button hang out over that edge, so that its words line up with its neighbours' words. */
  flush?: 'start' | 'end'
}

export function Button({
  children,
  variant = 'plain',
  small,
  icon,
  flush,
  onClick,
  pending,
  pendingText,
  forGood = variant === 'danger' || variant === 'destroy' || saysForGood(children),
  ref,
  className,
  ...rest
}: ButtonProps) {
  const press = usePress({ onClick, pending, pendingText, forGood, ref })
  return (
    <button
      type="button"
      {...rest}
      {...press}
      className={classes('button', className)}
      data-variant={variant}
      data-small={small || undefined}
      data-flush={flush}
    >
      {icon && <Icon name={icon} size={small ? 12 : 14} />}
      {children}
    </button>
  )
}
