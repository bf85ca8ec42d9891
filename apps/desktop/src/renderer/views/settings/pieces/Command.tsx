import { Words } from '../../../components/Cmd'
import { CopyButton } from '../../../components/Copy'
import { NO_CAPTURE } from '../../../lib/reports/analytics'
import './pieces.css'

interface CommandProps {
  text: string
  label: string
  hasSecret?: boolean
  /** It may still change, so nobody copies it yet. */
  pending?: boolean
}

/** It wraps: whoever pastes a command should have seen all of it. */
export function Command({ text, label, hasSecret, pending }: CommandProps) {
  return (
    <figure className="command-box" aria-label={label} aria-busy={pending}>
      <code className={hasSecret ? NO_CAPTURE : undefined}>
        <Words>{text}</Words>
      </code>
      <CopyButton text={text} disabled={pending} />
    </figure>
  )
}

export function Path({ children }: { children: string | undefined }) {
  return (
    <span className="path-word" title={children}>
      {children}
    </span>
  )
}
