import type { ReactNode } from 'react'
import { Badge } from '../../components/Badge'
import { Button } from '../../components/Button'
import type { InboxRow } from '../../lib/room/records'
import type { SectionKey } from './inboxLayout'
import { useRowSetting } from './rowSetting'

interface SectionProps {
  section: SectionKey
  label: string
  rows: InboxRow[]
  onFold?: () => void
  children: ReactNode
}

export function Section({ section, label, rows, onFold, children }: SectionProps) {
  const { view, actions } = useRowSetting()
  const isNeeds = section === 'needsYou'
  const heading = isNeeds && view === 'team' ? 'Needs someone' : label
  // In one's own Inbox, Vell's line has just said it.
  const hasHead = !isNeeds || view === 'team'
  return (
    <section className="inbox-section" aria-label={heading}>
      {hasHead && (
        <header>
          <h2>{heading}</h2>
          <Badge urgent={isNeeds}>{rows.length}</Badge>
          <span className="grow" />
          {section === 'done' && rows.length > 1 && (
            <Button variant="quiet" small onClick={() => actions.settleAll(rows)}>
              Settle all
            </Button>
          )}
          {onFold && (
            <Button variant="quiet" small aria-expanded onClick={onFold}>
              Fold
            </Button>
          )}
        </header>
      )}
      {children}
    </section>
  )
}
