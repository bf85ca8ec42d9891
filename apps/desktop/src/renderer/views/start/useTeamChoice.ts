import { useCallback, useEffect, useEffectEvent, useState } from 'react'
import { isInCall } from '../../lib/call/currentCall'
import { clearOpen, useDeepLinks } from '../../lib/navigation/deepLinks'
import { NOTHING_TO_OPEN, openLinkTeamStep } from '../../lib/navigation/openLinks'
import { lastTeam, rememberTeam } from '../../lib/preferences/theme'
import type { Team } from '../../lib/room/records'
import { useToast } from '../../lib/session'

/** Which team is open: the one remembered, picked or linked to, or the person's only one. */
export function useTeamChoice(teams: Team[]) {
  const [chosen, setChosen] = useState(lastTeam)
  // A team just made or joined is picked before the list has it; the lone team must not take its place meanwhile.
  const [isAwaited, setAwaited] = useState(false)
  const [choosing, setChoosing] = useState(false)
  const [asked, setAsked] = useState<string>()
  const { show } = useToast()
  const linkedTeamId = useDeepLinks().open?.teamId

  const current = teams.find((team) => team.teamId === chosen)
  if (current && isAwaited) setAwaited(false)
  const loneTeamId = teams.length === 1 && !current && !choosing && !isAwaited ? teams[0]?.teamId : undefined
  const [lastOpen, setLastOpen] = useState(current)
  if (current && current !== lastOpen) setLastOpen(current)
  const lost = !current && lastOpen?.teamId === chosen ? lastOpen : undefined

  const open = useCallback((teamId: string) => {
    rememberTeam(teamId)
    setChosen(teamId)
    setAwaited(true)
    setChoosing(false)
    setAsked(undefined)
  }, [])

  const openLoneTeam = useEffectEvent((teamId: string) => {
    if (lost) show(noLongerIn(lost))
    open(teamId)
  })
  useEffect(() => {
    if (loneTeamId) openLoneTeam(loneTeamId)
  }, [loneTeamId])

  /** Opening another team ends a running call, so it asks before. */
  function pick(teamId: string): void {
    if (current && teamId !== current.teamId && isInCall()) setAsked(teamId)
    else open(teamId)
  }

  function stay(): void {
    setAsked(undefined)
    clearOpen()
  }

  const followLink = useEffectEvent((teamId: string, isChoosing: boolean) => {
    const step = openLinkTeamStep(teamId, current?.teamId, teams, isChoosing)
    if (step === 'show-team') setChoosing(false)
    if (step === 'switch') pick(teamId)
    if (step === 'refuse') {
      clearOpen()
      show(NOTHING_TO_OPEN)
    }
  })
  useEffect(() => {
    if (linkedTeamId) followLink(linkedTeamId, choosing)
  }, [linkedTeamId, choosing])

  const asking = asked && { to: teams.find(({ teamId }) => teamId === asked), switchTeam: () => open(asked), stay }
  return { current, lost, isOpeningLoneTeam: loneTeamId !== undefined, choosing, setChoosing, pick, asking }
}

export function noLongerIn(team: Team): string {
  return `You're no longer in ${team.name}.`
}
