import { VellMascot } from '../../characters/VellMascot'
import { Icon } from '../../components/Icon'
import { Menu, MenuChoice, MenuGroup, MenuItem, MenuSeparator } from '../../components/Menu'
import { Tip } from '../../components/Tip'
import type { Team, TeamId } from '../../lib/room/records'
import { useSession } from '../../lib/session'
import { useNeedsYou } from './useNeedsYou'

export interface TeamChoice {
  teams: Team[]
  /** Opens another of the person's teams. */
  onPick: (teamId: TeamId) => void
  /** Shows the team gate over the open team. */
  onSwitch: () => void
}

export function TeamSwitcher({ teams, onPick, onSwitch }: TeamChoice) {
  const { team } = useSession()
  const trigger = (
    <Tip label="Switch team">
      <button type="button" className="sidebar-team">
        <span aria-hidden>
          <TeamMascot />
        </span>
        <span className="cut">{team.name}</span>
        <Icon name="chevron-down" size={12} className="hush" />
      </button>
    </Tip>
  )
  return (
    <Menu label="Switch team" trigger={trigger}>
      <MenuGroup label="Teams">
        <MenuChoice
          value={team.teamId}
          options={teams.map(({ teamId, name }) => ({ value: teamId, label: name }))}
          onChange={(teamId) => teamId !== team.teamId && onPick(teamId)}
        />
      </MenuGroup>
      <MenuSeparator />
      <MenuItem onClick={onSwitch}>Create or join a team</MenuItem>
    </Menu>
  )
}

function TeamMascot() {
  return <VellMascot size={22} state={useNeedsYou() > 0 ? 'waiting' : 'idle'} />
}
