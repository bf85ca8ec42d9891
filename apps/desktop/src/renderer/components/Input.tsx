import type { ComponentProps, KeyboardEvent } from 'react'
import { classes } from './classes'
import { useFieldNaming } from './Field'
import { Icon, type IconName } from './Icon'
import './Input.css'

interface InputProps extends ComponentProps<'input'> {
  icon?: IconName
  /** For a field whose dialog can't be a form, since Enter means something else in another of its fields. It sends none. */
  onEnter?: () => unknown
}

export function Input({ icon, className, onEnter, ...rest }: InputProps) {
  const keys = onEnter && {
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
      event.preventDefault()
      if (!event.repeat) onEnter()
    },
  }
  const input = (
    <input autoComplete="off" dir="auto" {...useFieldNaming(rest)} {...keys} className={classes('input', className)} />
  )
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
      dir="auto"
      {...useFieldNaming(rest)}
      rows={rows}
      className={classes('input', className)}
      style={{ minHeight: `calc(${rows}lh + 14px)`, ...style }}
    />
  )
}
