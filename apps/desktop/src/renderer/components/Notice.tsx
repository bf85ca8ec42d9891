import type { ComponentProps } from 'react'
import { classes } from './classes'
import './Notice.css'

/** What matters now, on a quiet ground: a question on amber, a failure on red. */
export function Notice({
  tone = 'plain',
  className,
  ...rest
}: ComponentProps<'div'> & { tone?: 'plain' | 'waiting' | 'failed' }) {
  return <div {...rest} className={classes('notice', tone === 'waiting' && 'on-amber', className)} data-tone={tone} />
}
