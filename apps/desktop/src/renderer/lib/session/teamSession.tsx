import { api } from '@varlo/backend/api'
import { useConvex, useQuery } from 'convex/react'
import { createContext, type ReactNode, use, useEffect, useMemo } from 'react'
import { setTelemetryMember } from '../reports/telemetry'
import type { Member, MemberId, Team, TeamId } from '../room/records'
import { pendingActions, sendAction } from '../work/pendingActions'

export interface TeamSession {
  team: Team
  teamId: TeamId
  me: { memberId: MemberId; name: string; role: Team['role'] }
  members: Member[]
  isAdmin: boolean
}

const SessionContext = createContext<TeamSession | undefined>(undefined)
// Apart from the session, so that a change among the members doesn't redraw everything that only asks the room.
const TeamIdContext = createContext<TeamId | undefined>(undefined)

/** Draws nothing until the team's members are known: no view has to allow for a team without them. */
export function SessionProvider({ team, children }: { team: Team; children: ReactNode }) {
  const members = useQuery(api.teams.members, { teamId: team.teamId })
  const session = useMemo(() => members && toSession(team, members), [team, members])

  const client = useConvex()
  useEffect(() => {
    pendingActions.replay(team.memberId, (action) => sendAction(client, action))
  }, [client, team.memberId])

  useEffect(() => {
    setTelemetryMember(team.memberId)
    return () => setTelemetryMember(null)
  }, [team.memberId])

  if (!session) return null
  return (
    <TeamIdContext value={team.teamId}>
      <SessionContext value={session}>{children}</SessionContext>
    </TeamIdContext>
  )
}

export function useSession(): TeamSession {
  return inTeam(use(SessionContext))
}

export function useTeamId(): TeamId {
  return inTeam(use(TeamIdContext))
}

function toSession(team: Team, members: Member[]): TeamSession {
  const { teamId, memberId, role } = team
  const name = members.find((member) => member.memberId === memberId)?.name ?? 'You'
  return { team, teamId, me: { memberId, name, role }, members, isAdmin: role === 'admin' }
}

function inTeam<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new Error('useSession outside a team')
  return value
}
