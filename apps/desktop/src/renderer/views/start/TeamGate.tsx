import { VellMascot } from '../../characters/VellMascot'
import { Button } from '../../components/Button'
import { Tag } from '../../components/Chip'
import { Icon } from '../../components/Icon'
import { Notice } from '../../components/Notice'
import { Row } from '../../components/Row'
import type { Team, TeamId } from '../../lib/room/records'
import { Gate } from './Gate'
import { TeamForms } from './TeamForms'

interface TeamGateProps {
  teams: Team[]
  /** What became of the team that was open. */
  news?: string
  onPick: (teamId: TeamId) => void
  /** Given while a team is open behind the gate. */
  onCancel?: () => void
}

export function TeamGate({ teams, news, onPick, onCancel }: TeamGateProps) {
  return (
    <Gate>
      <Greeting title="Hi, I'm Vell">Pick a team, make one, or join one with an invite token.</Greeting>
      <div className="gate-panel">
        {news && <Notice role="status">{news}</Notice>}
        <section className="gate-teams" aria-labelledby="your-teams">
          <h2 className="label" id="your-teams">
            Your teams
          </h2>
          {teams.map(({ teamId, name, role }) => (
            <Row
              key={teamId}
              end={
                <>
                  <Tag>{role}</Tag>
                  <Icon name="chevron" className="hush" />
                </>
              }
              onClick={() => onPick(teamId)}
            >
              {name}
            </Row>
          ))}
        </section>
        <TeamForms autoFocus={!news} onJoined={onPick} />
      </div>
      {onCancel && (
        <Button variant="quiet" onClick={onCancel}>
          Back
        </Button>
      )}
    </Gate>
  )
}

function Greeting({ title, children }: { title: string; children: string }) {
  return (
    <header className="gate-greeting">
      <VellMascot size={64} lively />
      <h1>{title}</h1>
      <p className="hush">{children}</p>
    </header>
  )
}
