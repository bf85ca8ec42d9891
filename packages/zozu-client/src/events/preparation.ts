import { MESSAGE_EVENT, PAIR_EVENT } from '@varlo/protocol/mcp/events'
import { whichPerson } from '../client/people'
import { isCliSignInToken, type ZozuClient } from '../client/zozuClient'
import { resolveAnchors } from './anchors'
import { formatCursor } from './cursors'
import { pollZozuEvents } from './poll'
import { SeenIds } from './seenIds'
import { Progress } from './state/progress'
import { formatScopeSummary, resolveScope, scopesEqual, subjectOf } from './state/scope'
import { loadEventsState, type StreamState } from './state/stateFile'
import { otherScopeError, StateStore } from './state/stateStore'
import { argumentsOf, type EventStreamSpec } from './streamSpec'

export interface Prepared {
  specs: EventStreamSpec[]
  progress: Progress
}

interface Preparing {
  stateFile?: string
  /** For whoever can pass nothing on but a cursor. With a state file they are resolved anyway. */
  resolvesAnchors?: boolean
  /** An agent's new state file starts with what was addressed to it before. */
  hearsWhatWaits?: boolean
  signal: AbortSignal
}

/** Decides where each stream starts, and which events count as handled. A file that is refused is never written. */
export async function prepareEventStreams(
  client: ZozuClient,
  asked: EventStreamSpec[],
  { stateFile, resolvesAnchors, hearsWhatWaits, signal }: Preparing,
): Promise<Prepared> {
  const selected = await inOneTeam(client, asked, signal)
  const saved = stateFile ? await loadEventsState(stateFile, subjectOf(client.url, selected)) : undefined
  await Promise.all(selected.map((spec) => requireChannel(client, spec, signal)))
  const resolved = () => Promise.all(selected.map((spec) => resolveAnchors(client, spec, signal)))
  if (!stateFile) return withProgress(resolvesAnchors ? await resolved() : selected, {})

  const specs = await resolved()
  const scope = await resolveScope(client, specs, signal)
  if (saved && !scopesEqual(saved.scope, scope)) {
    throw otherScopeError(stateFile, formatScopeSummary(saved.scope), formatScopeSummary(scope))
  }
  // An event of one stream may end a wait before another has said where it stands.
  const present = async (spec: EventStreamSpec) =>
    specs.length > 1
      ? (await pollZozuEvents(client, { name: spec.name, arguments: argumentsOf(spec), signal })).cursor
      : undefined
  const isFirstOfAgent = hearsWhatWaits && !saved && !isCliSignInToken(client.key)
  const begin = async (spec: EventStreamSpec) =>
    isFirstOfAgent && spec.name === MESSAGE_EVENT ? formatCursor(MESSAGE_EVENT, 0) : present(spec)
  const started = await Promise.all(
    specs.map(async (spec) => ({
      ...spec,
      after: spec.after ?? saved?.streams[spec.name]?.cursor ?? (await begin(spec)),
    })),
  )
  return withProgress(started, saved?.streams ?? {}, { store: new StateStore(stateFile), scope })
}

/** The team a person is in now. In a second one later, the room would no longer know which is meant. */
async function inOneTeam(client: ZozuClient, specs: EventStreamSpec[], signal: AbortSignal) {
  const lacksTeam = ({ name, teamId }: EventStreamSpec) => name !== PAIR_EVENT && teamId === undefined
  if (!isCliSignInToken(client.key) || !specs.some(lacksTeam)) return specs
  const [team, ...others] = (await whichPerson(client, signal)).teams
  if (!team || others.length > 0) return specs
  return specs.map((spec) => (lacksTeam(spec) ? { ...spec, teamId: team.teamId } : spec))
}

/** The room doesn't filter by channel, so it would never tell that there is none like this, such as for a name. */
async function requireChannel(client: ZozuClient, { teamId, channelId }: EventStreamSpec, signal: AbortSignal) {
  if (channelId !== undefined) await client.call('channels.whoIsTyping', { teamId, channelId }, signal)
}

function withProgress(
  specs: EventStreamSpec[],
  saved: Record<string, StreamState>,
  file?: ConstructorParameters<typeof Progress>[1],
): Prepared {
  const streams: Record<string, StreamState> = {}
  for (const { name, after = null } of specs) {
    const before = saved[name]
    // Whoever starts elsewhere than at the saved cursor wants those events again.
    const goesOn = before && (before.cursor === null || before.cursor === after)
    streams[name] = { cursor: after, seen: goesOn ? before.seen : new SeenIds() }
  }
  return {
    specs: specs.map((spec) => ({ ...spec, seenEventIds: streams[spec.name]?.seen })),
    progress: new Progress(streams, file),
  }
}
