import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { Button } from '../../components/Button'
import { MemberFace } from '../../components/Faces'
import { Menu, MenuGroup, MenuItem } from '../../components/Menu'
import type { Member, MemberId, SharedTerminal } from '../../lib/records'
import { useAct, useSession, useZozuQuery } from '../../lib/session'
import { mayHoldWheel, type TerminalFacts, wayToWheel } from './terminalFacts'

/** The one button by which this member takes, asks for or hands off control, if there is one. */
export function WheelControls({ terminal, facts }: { terminal: SharedTerminal; facts: TerminalFacts }) {
  const { me, members } = useSession()
  const take = useAct(api.terminals.takeWheel, { success: 'You have control' })
  const pass = useAct(api.terminals.passWheel, { success: 'Handed off' })
  const { terminalId } = terminal

  if (facts.isDriver) {
    const candidates = members.filter(
      ({ memberId }) => memberId !== me.memberId && mayHoldWheel(terminal, facts.machine, memberId),
    )
    return <PassWheel members={candidates} onPass={(to) => pass({ terminalId, to })} />
  }
  const way = wayToWheel(terminal, facts.machine, me.memberId)
  if (way !== 'take') return way && <AskForWheel terminalId={terminalId} />
  return (
    <Button icon="wheel" onClick={() => take({ terminalId })}>
      Take control
    </Button>
  )
}

function PassWheel({ members, onPass }: { members: Member[]; onPass: (to: MemberId) => void }) {
  return (
    <Menu label="Hand off to" align="end" trigger={<Button icon="wheel">Hand off</Button>}>
      <MenuGroup label="Hand off to">
        {members.map((member) => (
          <MenuItem key={member.memberId} onClick={() => onPass(member.memberId)}>
            <span className="terminal-person">
              <span aria-hidden>
                <MemberFace member={member} members={members} size={18} />
              </span>
              {member.name}
            </span>
          </MenuItem>
        ))}
        {members.length === 0 && <p className="terminal-nobody help">No one can take control at this access level.</p>}
      </MenuGroup>
    </Menu>
  )
}

function AskForWheel({ terminalId }: { terminalId: Id<'terminals'> }) {
  const { me } = useSession()
  const ask = useAct(api.terminals.requestWheel, { success: 'Asked for control' })
  const requests = useZozuQuery(api.terminals.wheelRequests, { terminalId })
  const hasAsked = requests?.some(({ from }) => from.memberId === me.memberId)
  return (
    <Button icon="wheel" disabled={hasAsked} onClick={() => ask({ terminalId })}>
      {hasAsked ? 'Asked for control' : 'Ask for control'}
    </Button>
  )
}
