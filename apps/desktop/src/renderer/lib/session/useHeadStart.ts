import { api } from '@varlo/backend/api'
import { useConvex } from 'convex/react'
import { useEffect } from 'react'
import { lastTeam } from '../preferences/theme'
import type { TeamId } from '../room/records'

/** What the sidebar and the Inbox show, as they ask for it. One that is missing here only comes later. */
const FIRST_OF_TEAM = [
  api.teams.members,
  api.teams.roster,
  api.teams.settings,
  api.inbox.get,
  api.projects.list,
  api.channels.conversations,
  api.machines.linked,
  api.members.vell,
  api.runs.unfiledCount,
  api.runs.wheelRequests,
  api.browsers.controlRequests,
  api.terminals.driven,
  api.calls.live,
  api.messages.addressed,
  api.channels.unread,
]
/** By then the views ask for themselves. */
const HELD_MS = 20_000

/**
 * Asks for the team that was open last together with the session's acceptance. Otherwise each of the person, their teams,
 * the members and the lists would wait for the answer before it, and the room may be far away. If the team isn't this
 * person's, the room refuses, and nobody reads that.
 */
export function useHeadStart(isSignedIn: boolean): void {
  const client = useConvex()
  useEffect(() => {
    const teamId = lastTeam()
    if (!isSignedIn || !teamId) return
    client.prewarmQuery({ query: api.teams.mine, args: {}, extendSubscriptionFor: HELD_MS })
    for (const query of FIRST_OF_TEAM) {
      client.prewarmQuery({ query, args: { teamId: teamId as TeamId }, extendSubscriptionFor: HELD_MS })
    }
  }, [client, isSignedIn])
}
