import type { ComponentProps } from 'react'
import { classes } from './classes'
import { PATHS } from './iconPaths'

export type IconName = keyof typeof PATHS

interface IconProps extends Omit<ComponentProps<'svg'>, 'name' | 'children'> {
  name: IconName
  size?: number
}

/** A mark only: where it carries meaning, put the words beside it. */
export function Icon({ name, size = 14, className, ...rest }: IconProps) {
  return (
    <svg
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
      {...rest}
      className={classes('icon', className)}
      width={size}
      height={size}
      viewBox="0 0 16 16"
      aria-hidden="true"
      focusable="false"
      data-icon={name}
    >
      {PATHS[name]}
    </svg>
  )
}
