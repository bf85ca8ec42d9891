import { CopyButton } from '../../../components/Copy'
import './pieces.css'

/** It wraps: whoever pastes a command should have seen all of it. */
export function Command({ text, label }: { text: string; label: string }) {
  return (
    <figure className="command-box" aria-label={label}>
      <code>{text}</code>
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
