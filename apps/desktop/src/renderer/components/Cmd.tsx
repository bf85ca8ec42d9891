import { type ComponentProps, Fragment } from 'react'
import { classes } from './classes'
import './Cmd.css'

// A longer word breaks anywhere: whoever allows a command must see all of it.
const MAX_UNBROKEN_LENGTH = 28

/** A command as inline code. It wraps only between words, so that an option never breaks at its hyphens. */
export function Cmd({ children }: { children: string }) {
  return (
    <code className="cmd">
      {children.split(' ').map((word, index) => (
        <Fragment key={index}>
          {index > 0 && ' '}
          <span data-long={word.length > MAX_UNBROKEN_LENGTH || undefined}>{word}</span>
        </Fragment>
      ))}
    </code>
  )
}

/** Lines of code. A block that is too wide scrolls sideways. */
export function CodeBlock({ className, ...rest }: ComponentProps<'pre'>) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls only what has the focus
  return <pre tabIndex={0} {...rest} className={classes('pre', className)} />
}
