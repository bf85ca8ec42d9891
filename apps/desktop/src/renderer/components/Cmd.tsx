import { RIGHT_TO_LEFT, showHidden } from '@varlo/protocol/hiddenCharacters'
import { type ComponentProps, Fragment } from 'react'
import { classes } from './classes'
import './Cmd.css'

/** The browser would break a line between them, as within "--dry-run" and a "--" alone. */
const SIGNS_AND_LETTER = /([!-/:-@[-`{-~]{1,8}(?:[0-9A-Za-z]|$))/
const OPTION = /(?<=\s)(--?[0-9A-Za-z]\S*)/

/**
 * A command as inline code, as it runs: in its own order, and with what it hides. It wraps between words. One that is
 * longer than a line breaks anywhere, since whoever allows a command must see all of it.
 */
export function Cmd({ children }: { children: string }) {
  return (
    <code className="cmd">
      <Words>{children}</Words>
    </code>
  )
}

/** What `Cmd` holds, for commands that stand in a box of their own. */
export function Words({ children }: { children: string }) {
  return showHidden(children)
    .split(' ')
    .map((word, index) => (
      <Fragment key={index}>
        {index > 0 && ' '}
        <Word>{word}</Word>
      </Fragment>
    ))
}

/** An agent's own sentence. It may quote a command, whose options stay whole. */
export function Sentence({ children }: { children: string }) {
  return children.split(OPTION).map((part, index) => (index % 2 ? <Word key={index}>{part}</Word> : part))
}

function Word({ children }: { children: string }) {
  return (
    <span className="cmd-word">
      {children.split(SIGNS_AND_LETTER).map((part, place) => (
        <span key={place} data-tied={place % 2 === 1 || undefined}>
          <InOrder>{part}</InOrder>
        </span>
      ))}
    </span>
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
