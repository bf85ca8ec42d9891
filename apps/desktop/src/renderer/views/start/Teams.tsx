import { api } from '@varlo/backend/api'
import { useMutation, useQuery } from 'convex/react'
import { useCallback, useEffect, useState } from 'react'
import { ConfirmDialog } from '../../components/ConfirmDialog'
import { clearInvite, useDeepLinks } from '../../lib/navigation/deepLinks'
import type { Preferences } from '../../lib/preferences/theme'
import { analytics, track } from '../../lib/reports/analytics'
import type { Team, TeamId } from '../../lib/room/records'
import { errorMessage, SessionProvider, useSoftAccountQuery } from '../../lib/session'
import { useSignIn } from '../../lib/signIn/signIn'
import { useSignedInEvent } from '../../lib/signIn/signInEvents'
import { fetchFirstScreens } from '../screens'
import { Shell } from '../shell/Shell'
import { Splash, Stopped } from './Gate'
import { JoinInvite } from './JoinInvite'
import { NoTeamHome } from './NoTeamHome'
import { TeamGate } from './TeamGate'
import { noLongerIn, useTeamChoice } from './useTeamChoice'

/** Records the person in the room, and reads their teams. */
export function Teams({ prefs }: { prefs: Preferences }) {
  const ensure = useMutation(api.people.ensure)
  const [ready, setReady] = useState(false)
  const [failure, setFailure] = useState<string>()
  const record = useCallback(
    () =>
      ensure({}).then(
        () => setReady(true),
        (error) => setFailure(errorMessage(error)),
      ),
    [ensure],
  )
  useEffect(() => void record(), [record])
  useEffect(fetchFirstScreens, [])
  useSignedInEvent(useSignIn().sessionId, ready)
  // Whoever isn't recorded yet is refused, which must not stop the window here.
  const early = useSoftAccountQuery(api.teams.mine, {})
  const teams = useQuery(api.teams.mine, ready ? {} : 'skip') ?? early

  if (teams) return <TeamsReady prefs={prefs} teams={teams} />
  return failure && !ready ? <Stopped onRetry={record}>{failure}</Stopped> : <Splash text="Loading teams…" />
}

function TeamsReady({ prefs, teams }: { prefs: Preferences; teams: Team[] }) {
  const { current, lost, isOpeningLoneTeam, choosing, setChoosing, pick, asking } = useTeamChoice(teams)
  const { invite } = useDeepLinks()
  useTeamOpenedEvent(current, teams.length)

  function openJoined(teamId: TeamId) {
    clearInvite()
    pick(teamId)
  }

  function screen() {
    if (current && !choosing) {
      return (
        <SessionProvider key={current.teamId} team={current}>
          <Shell prefs={prefs} teams={teams} onPick={pick} onSwitch={() => setChoosing(true)} />
        </SessionProvider>
      )
    }
    const news = lost && noLongerIn(lost)
    if (teams.length === 0) return <NoTeamHome prefs={prefs} news={news} onJoined={pick} />
    return <TeamGate teams={teams} news={news} onPick={pick} onCancel={current && (() => setChoosing(false))} />
  }

  if (isOpeningLoneTeam) return <Splash text="Opening team…" />
  return (
    <>
      {screen()}
      {current && asking && (
        <ConfirmDialog
          comesUnasked
          title={`Switch to ${asking.to?.name ?? 'another team'}?`}
          cancelLabel={`Stay in ${current.name}`}
          confirmLabel="Leave the call and switch"
          onConfirm={asking.switchTeam}
          onClose={asking.stay}
        >
          {`You're in a call in ${current.name}. Switching teams leaves it.`}
        </ConfirmDialog>
      )}
      {invite && <JoinInvite key={invite} token={invite} onJoined={openJoined} onClose={clearInvite} />}
    </>
  )
}

function useTeamOpenedEvent(team: Team | undefined, teamCount: number): void {
  const { memberId, teamId } = team ?? {}
  // biome-ignore lint/correctness/useExhaustiveDependencies: joining one more team does not open this one again
  useEffect(() => {
    if (!memberId || !teamId) return
    analytics.identify({ memberId, teamId })
    track('team_opened', { team_count: teamCount })
  }, [memberId, teamId])
}
