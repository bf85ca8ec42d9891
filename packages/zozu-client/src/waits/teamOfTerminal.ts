import { whichPerson } from '../client/people'
import { isCliSignInToken, type ZozuClient } from '../client/zozuClient'
import { hasCode, ZozuApiError } from '../errors'

/** A person in several teams must name one in every call; this spares them looking it up. */
export async function teamOfTerminal(
  client: ZozuClient,
  terminalId: string,
  givenTeamId?: string,
  signal?: AbortSignal,
): Promise<string | undefined> {
  if (givenTeamId !== undefined || !isCliSignInToken(client.key)) return givenTeamId
  const { teams } = await whichPerson(client, signal)
  if (teams.length <= 1) return undefined
  const teamIds = await Promise.all(
    teams.map(async ({ teamId }) => {
      try {
        await client.call('terminals.get', { teamId, terminalId }, signal)
        return teamId
      } catch (error) {
        if (!hasCode(error, 'not_found')) throw error
      }
    }),
  )
  const teamId = teamIds.find(Boolean)
  if (!teamId) throw new ZozuApiError('not_found', 404, `No team of yours has the terminal ${terminalId}.`)
  return teamId
}
