import type { Member, MemberId } from '../../lib/room/records'
import { Button } from '../Button'
import { MemberFace } from '../Faces'
import { Menu, MenuGroup, MenuItem } from '../Menu'
import { mayHoldWheel, type Wheel, wayToWheel } from './wheelRules'
import './control.css'

interface WheelControlsProps {
  wheel: Wheel
  me: MemberId
  members: Member[]
  /** Those that wait: nobody asks twice. */
  requests: { from: { memberId: MemberId } }[]
  onTake: () => unknown
  onAsk: () => unknown
  onPass: (to: MemberId) => unknown
}

/** The one button by which this member takes, asks for or hands off control, if there is one. */
export function WheelControls({ wheel, me, members, requests, onTake, onAsk, onPass }: WheelControlsProps) {
  if (wheel.driverId === me) return <PassWheel {...{ wheel, me, members, onPass }} />
  const way = wayToWheel(wheel, me)
  if (way !== 'take')
    return way && <AskForWheel hasAsked={requests.some(({ from }) => from.memberId === me)} onAsk={onAsk} />
  return (
    <Button icon="wheel" data-focus-heir onClick={() => onTake()}>
      Take control
    </Button>
  )
}

type PassProps = Pick<WheelControlsProps, 'wheel' | 'me' | 'members' | 'onPass'>

function PassWheel(pass: PassProps) {
  return (
    <Menu
      label="Hand off to"
      align="end"
      trigger={
        <Button icon="wheel" data-focus-heir>
          Hand off
        </Button>
      }
    >
      <MenuGroup label="Hand off to">
        <NextDrivers {...pass} />
      </MenuGroup>
    </Menu>
  )
}

/** A menu's rows for those who can take the control over. */
export function NextDrivers({ wheel, me, members, onPass }: PassProps) {
  const able = members.filter(({ memberId }) => memberId !== me && mayHoldWheel(wheel, memberId))
  if (able.length === 0) return <p className="control-nobody help">No one can take control at this access level.</p>
  return able.map((member) => (
    <MenuItem key={member.memberId} onClick={() => onPass(member.memberId)}>
      <span className="control-person">
        {/* A menu finds its items by how they begin, and a face may be two letters. */}
        {member.name}
        <span aria-hidden>
          <MemberFace member={member} members={members} size={18} />
        </span>
      </span>
    </MenuItem>
  ))
}

function AskForWheel({ hasAsked, onAsk }: { hasAsked: boolean; onAsk: () => unknown }) {
  return (
    <Button icon="wheel" data-focus-heir aria-disabled={hasAsked || undefined} onClick={() => hasAsked || onAsk()}>
      {hasAsked ? 'Asked for control' : 'Ask for control'}
    </Button>
  )
}
