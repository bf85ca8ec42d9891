/*
 * Lays out rows of state: an icon or picture, a title with an optional line, and a right end, with
 * further content and an error beneath. `StatusList` is the `ul` that the `li` of a `StatusRow`
 * needs around it, and a `StatusWord` fits the `side` of a row.
 */
import type { ComponentProps, ReactNode } from 'react'
import { Icon, type IconName } from '../../../components/Icon'
import './pieces.css'

export function StatusList(props: ComponentProps<'ul'>) {
  // The class comes after the spread, so a `className` from the caller is overridden.
  return <ul {...props} className="status-list" />
}

interface StatusRowProps {
  icon?: IconName
  /** Stands where the icon would, such as a picture. */
  lead?: ReactNode
  title: ReactNode
  line?: ReactNode
  /** The right end: a state, then the buttons. */
  side?: ReactNode
  /** Announced when it appears. */
  error?: ReactNode
  /** Further lines under the row. */
  children?: ReactNode
}

/**
 * If both are given, `icon` wins and `lead` isn't rendered.
 */
export function StatusRow({ icon, lead, title, line, side, error, children }: StatusRowProps) {
  return (
    <li className="status-row">
      {icon ? <Icon name={icon} size={16} className="hush" /> : lead}
      <div className="status-row-words">
        <div className="status-row-title">{title}</div>
        {line && <div className="help">{line}</div>}
      </div>
      {side && <div className="status-row-side">{side}</div>}
      <div className="status-row-more">
        {children}
        {error && (
          <p className="small bad" role="alert">
            {error}
          </p>
        )}
      </div>
    </li>
  )
}

/**
 * Without a `mark` there is no icon, and React leaves out the `data-mark` attribute.
 */
export function StatusWord({ mark, children }: { mark?: 'good' | 'bad'; children: ReactNode }) {
  return (
    <span className="status-word" data-mark={mark}>
      {mark && <Icon name={mark === 'good' ? 'check' : 'x'} />}
      {children}
    </span>
  )
}
