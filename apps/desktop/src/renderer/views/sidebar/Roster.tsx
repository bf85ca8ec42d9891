import { memo } from 'react'
import { Face, HarnessMark } from '../../components/Faces'
import { Halo } from '../../components/Halo'
import { Heading } from '../../components/Heading'
import { Tip } from '../../components/Tip'
import type { RosterEntry } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { inRosterOrder, rosterHint, rosterLine, rosterName } from './rosterWords'
import './roster.css'

/** The team's agents, and the harnesses at work. */
export const Roster = memo(function Roster({ entries }: { entries: RosterEntry[] }) {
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
})

function RosterItem({ entry }: { entry: RosterEntry }) {
  const { members } = useSession()
  const line = rosterLine(entry)
  return (
    <Tip label={rosterHint(entry, members).join('\n')} side="right">
      <li className="roster-item" data-busy={line && true}>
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
              <span data-state={entry.state}>{line.word}</span>
              {line.detail && (line.word.endsWith(':') ? ' ' : ' · ')}
              {line.detail}
            </span>
          )}
        </span>
      </li>
    </Tip>
  )
}
