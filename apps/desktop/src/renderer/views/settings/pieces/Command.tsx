import { CopyButton } from '../../../components/Copy'
import { NO_CAPTURE } from '../../../lib/reports/analytics'
import './pieces.css'

/** It wraps: whoever pastes a command should have seen all of it. */
export function Command({ text, label, hasSecret }: { text: string; label: string; hasSecret?: boolean }) {
  return (
    <figure className="command-box" aria-label={label}>
      <code className={hasSecret ? NO_CAPTURE : undefined}>{text}</code>
      <CopyButton text={text} />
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
