import type { Mentionable } from './mentions'

export const CHECKS_IN = 'Checks in on its own schedule'
export const MCP_EVENTS_REACH = 'Wakes via MCP Events'

type Named = { memberId: string; name: string }

export type MentionableRun = {
  runId: string
  label: string
  driver: Named
  accountable?: Named | null
  hearsYou: boolean
  inChannelsOnly?: boolean
  private?: boolean
  title?: string | null
  task?: { title: string } | null
}

/** A private channel or direct message: its members, and the runs that it was opened with. */
export type PrivatePlace = { members: readonly { memberId: string }[]; runs?: readonly { runId: string }[] }

export function memberMentionables(
  listed: readonly (Named & { kind: 'person' | 'agent' })[],
  team: readonly { memberId: string; reach?: string | null }[],
): Mentionable[] {
  const checkingIn = new Set(team.filter(({ reach }) => reach === 'checks_in').map(({ memberId }) => memberId))
  return listed.map(({ memberId, name, kind }) => ({
    memberId,
    name,
    kind,
    ...(kind === 'agent' && checkingIn.has(memberId) && { detail: CHECKS_IN }),
  }))
}

export function runMentionables(live: readonly MentionableRun[], place?: PrivatePlace): Mentionable[] {
  return live
    .filter((run) => !run.private)
    .filter(
      ({ runId, driver, accountable, inChannelsOnly }) =>
        !place ||
        (!inChannelsOnly &&
          isReachableIn(place, { runId, driverId: driver.memberId, accountableId: accountable?.memberId })),
    )
    .map((run) => ({ memberId: run.runId, name: run.label, kind: 'run', detail: runDetail(run), task: workOf(run) }))
}

export function runDetail(run: MentionableRun): string | undefined {
  return run.hearsYou ? workOf(run) : `Takes messages only from ${(run.accountable ?? run.driver).name}`
}

export function teamRunWarning(label: string): string {
  return `${label}'s output is visible to the whole team, so messages to it aren't private.`
}

/** The room refuses a whole post that addresses any other run there. */
export function isReachableIn(
  place: PrivatePlace,
  run: { runId: string; driverId?: string; accountableId?: string },
): boolean {
  const isMember = (id: string | undefined) => place.members.some(({ memberId }) => memberId === id)
  const wasOpenedWithIt = place.runs?.some(({ runId }) => runId === run.runId) ?? false
  return isMember(run.driverId) || (wasOpenedWithIt && isMember(run.accountableId))
}

function workOf(run: MentionableRun): string | undefined {
  return run.task?.title ?? run.title ?? undefined
}
