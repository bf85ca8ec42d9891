import { RIGHT_TO_LEFT, showHidden } from '@varlo/protocol/hiddenCharacters'
import { type ComponentProps, Fragment } from 'react'
import { classes } from './classes'
import './Cmd.css'

// A longer word breaks anywhere: whoever allows a command must see all of it.
const MAX_UNBROKEN_LENGTH = 28

/**
 * A command as inline code, as it runs: in its own order, and with what it hides. It wraps only between words, so that an
 * option never breaks at its hyphens.
 */
export function Cmd({ children }: { children: string }) {
  return (
    <code className="cmd">
      {showHidden(children)
        .split(' ')
        .map((word, index) => (
          <Fragment key={index}>
            {index > 0 && ' '}
            <span data-long={word.length > MAX_UNBROKEN_LENGTH || undefined}>
              <InOrder>{word}</InOrder>
            </span>
          </Fragment>
        ))}
    </code>
  )
}

/** Words that read from right to left would turn around what stands between them: `a>b` would show as `b<a`. */
export function InOrder({ children }: { children: string }) {
  return children.split(RIGHT_TO_LEFT).map((part, index) => (index % 2 ? <bdi key={index}>{part}</bdi> : part))
}

/** Lines of code. A block that is too wide scrolls sideways. */
export function CodeBlock({ className, ...rest }: ComponentProps<'pre'>) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls only what has the focus
  return <pre tabIndex={0} {...rest} className={classes('pre', className)} />
}
