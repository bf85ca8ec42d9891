import type { Id } from '@varlo/backend/dataModel'
import type { ReactNode } from 'react'
import { Face, HarnessMark } from '../../components/Faces'
import { Halo } from '../../components/Halo'
import { Heading } from '../../components/Heading'
import { Tip } from '../../components/Tip'
import type { RosterEntry } from '../../lib/records'
import { useSession } from '../../lib/session'
import { usePopoverButton } from '../../lib/shellDialogs'
import { DIALOGS } from '../screens'
import { inRosterOrder, rosterHint, rosterLine, rosterName } from './rosterWords'
import './roster.css'

/** The team's agents, and the harnesses at work. */
export function Roster({ entries }: { entries: RosterEntry[] }) {
  return (
    <>
      <Heading id="roster">Roster</Heading>
      <ul className="roster" aria-labelledby="roster">
        {inRosterOrder(entries).map((entry) => (
          <RosterItem key={entry.kind === 'agent' ? entry.memberId : entry.name} entry={entry} />
        ))}
      </ul>
    </>
  )
}

function RosterItem({ entry }: { entry: RosterEntry }) {
  const { members } = useSession()
  const hint = rosterHint(entry, members).join('\n')
  const line = rosterLine(entry)
  const content = (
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
  return (
    <li data-busy={line && true}>
      {entry.kind === 'agent' && entry.agentId && DIALOGS.pickTask ? (
        <GiveTaskButton agentId={entry.agentId} hint={hint}>
          {content}
        </GiveTaskButton>
      ) : (
        <Tip label={hint} side="right">
          <div className="roster-item">{content}</div>
        </Tip>
      )}
    </li>
  )
}

function GiveTaskButton({ agentId, hint, children }: { agentId: Id<'agents'>; hint: string; children: ReactNode }) {
  const button = usePopoverButton((anchor) => ({ name: 'pickTask', anchor, agentId }))
  return (
    <Tip label={hint} side="right" disabled={button['aria-expanded']}>
      <button type="button" className="roster-item" aria-haspopup="menu" {...button}>
        {children}
      </button>
    </Tip>
  )
}
