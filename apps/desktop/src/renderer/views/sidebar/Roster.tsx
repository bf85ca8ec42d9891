import { inRosterOrder } from '@varlo/backend/lib/rosterOrder'
import { memo } from 'react'
import { Face, HarnessMark } from '../../components/Faces'
import { Halo } from '../../components/Halo'
import { Heading } from '../../components/Heading'
import { IconButton } from '../../components/IconButton'
import { Row } from '../../components/Row'
import { Tip } from '../../components/Tip'
import { useNav } from '../../lib/navigation/nav'
import { usePopoverButton } from '../../lib/navigation/shellDialogs'
import type { RosterEntry } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { rosterHint, rosterLine, rosterName } from './rosterWords'
import './roster.css'

/** The team's agents, and the harnesses at work. */
export const Roster = memo(function Roster({ entries }: { entries: RosterEntry[] }) {
  const nav = useNav()
  const addAgent = () => nav.go({ name: 'settings', section: 'agents' })
  return (
    <>
      <Heading id="roster" actions={<IconButton small icon="plus" label="Add an agent" onClick={addAgent} />}>
        Roster
      </Heading>
      {entries.length === 0 ? (
        <Row icon="plus" tone="quiet" onClick={addAgent}>
          Add your first agent
        </Row>
      ) : (
        <ul className="roster" aria-labelledby="roster">
          {inRosterOrder(entries).map((entry) => (
            <RosterItem key={entry.kind === 'agent' ? entry.memberId : entry.name} entry={entry} />
          ))}
        </ul>
      )}
    </>
  )
})

function RosterItem({ entry }: { entry: RosterEntry }) {
  const hint = rosterHint(entry, useSession().members).join('\n')
  return (
    <li data-busy={rosterLine(entry) && true}>
      {entry.kind === 'agent' ? (
        <AgentButton entry={entry} hint={hint} />
      ) : (
        <Tip label={hint} side="right">
          <div className="roster-item">
            <WhoAndWhat entry={entry} />
          </div>
        </Tip>
      )}
    </li>
  )
}

function AgentButton({ entry, hint }: { entry: RosterEntry & { kind: 'agent' }; hint: string }) {
  const opener = usePopoverButton((anchor) => ({ name: 'pickTask', anchor, agentId: entry.agentId }))
  return (
    <Tip label={hint} side="right" disabled={opener['aria-expanded']}>
      <button type="button" className="roster-item" aria-haspopup="menu" {...opener}>
        <WhoAndWhat entry={entry} />
      </button>
    </Tip>
  )
}

function WhoAndWhat({ entry }: { entry: RosterEntry }) {
  const line = rosterLine(entry)
  return (
    <>
      <span aria-hidden>
        <Halo state={entry.state}>
          {entry.kind === 'agent' ? (
            <Face who={entry} state={entry.state} size={40} title="" />
          ) : (
            <HarnessMark harness={entry.name} state={entry.state} size={36} title="" />
          )}
        </Halo>
      </span>
      <span className="grow">
        <b className="cut">{rosterName(entry)}</b>
        {line && (
          <span className="roster-line cut">
            <span data-state={entry.state}>{line.word}</span> {line.detail}
          </span>
        )}
      </span>
    </>
  )
}
