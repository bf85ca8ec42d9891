import type { ComponentProps } from 'react'
import { classes } from './classes'
import { Icon, type IconName } from './Icon'
import type { Side } from './placement'
import { saysForGood } from './standing'
import { Tip } from './Tip'
import { type PressProps, usePress } from './usePress'
import './IconButton.css'

export interface IconButtonProps extends Omit<ComponentProps<'button'>, 'onClick' | 'children'>, PressProps {
  icon: IconName
  /** The accessible name, and the hint unless `hint` says something else. */
  label: string
  hint?: string
  hintSide?: Side
  small?: boolean
  /** For a label that stays. One that changes tells the state itself: such a button only looks it, with `data-held`. */
  pressed?: boolean
}

export function IconButton({
  icon,
  label,
  hint = label,
  hintSide,
  small,
  pressed,
  onClick,
  pending,
  pendingText,
  forGood = saysForGood(label),
  ref,
  className,
  ...rest
}: IconButtonProps) {
  const press = usePress({ onClick, pending, pendingText, forGood, ref })
  return (
    <Tip label={hint} side={hintSide} disabled={Boolean(rest['aria-haspopup'] && rest['aria-expanded'])}>
      <button
        type="button"
        aria-label={label}
        aria-pressed={pressed}
        {...rest}
        {...press}
        className={classes('tool', className)}
        data-small={small || undefined}
      >
        <Icon name={icon} size={small ? 14 : 16} />
      </button>
    </Tip>
  )
}
