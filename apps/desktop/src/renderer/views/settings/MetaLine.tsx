/*
 * Draws a small status line with an icon, coloured as bad when it has failed. failureLine turns a
 * plain error text into such a line, so callers needn't repeat the icon and flag.
 */
import type { ComponentProps } from 'react'
import { classes } from '../../components/classes'
import { Icon } from '../../components/Icon'
import type { MetaLineWords } from './inviteLines'

export function MetaLine({ line, role }: { line: MetaLineWords; role?: ComponentProps<'span'>['role'] }) {
  return (
    <span className={classes('meta-line', line.failed && 'bad')} role={role}>
      <Icon name={line.icon} size={14} />
      {line.text}
    </span>
  )
}

export function failureLine(text: string): MetaLineWords {
  return { text, icon: 'alert', failed: true }
}
