import type { ComponentProps } from 'react'
import { classes } from './classes'
import { useFieldNaming } from './Field'
import { Icon, type IconName } from './Icon'
import './Input.css'

export function Input({ icon, className, ...rest }: ComponentProps<'input'> & { icon?: IconName }) {
  const input = <input autoComplete="off" {...useFieldNaming(rest)} className={classes('input', className)} />
  if (!icon) return input
  return (
    <span className="input-with-icon">
      <Icon name={icon} />
      {input}
    </span>
  )
}

/** Starts `rows` lines tall and grows with its text. */
export function TextArea({ rows = 3, className, style, ...rest }: ComponentProps<'textarea'>) {
  return (
    <textarea
      {...useFieldNaming(rest)}
      rows={rows}
      className={classes('input', className)}
      style={{ minHeight: `calc(${rows}lh + 14px)`, ...style }}
    />
  )
}
