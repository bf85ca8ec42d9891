import { stableJson } from '@varlo/protocol/mcp/eventParams'
import { PAIR_EVENT } from '@varlo/protocol/mcp/events'
import { v } from 'convex/values'
import { withoutTrailingSlashes } from '../../client/addresses'
import type { ZozuClient } from '../../client/zozuClient'
import { ZozuApiError } from '../../errors'
import { type EventFilter, normalizeActorQuery } from '../filters'
import type { EventStreamSpec } from '../streamSpec'

const NO_FILTER = '{}'

const vMember = v.object({ memberId: v.string(), team: v.object({ teamId: v.string() }) })
const vSeats = v.array(v.object({ id: v.string(), you: v.optional(v.boolean()) }))
const vPair = v.object({ agents: vSeats, people: vSeats, runs: vSeats })

/** What a state file is bound to, so that unrelated subscriptions never overwrite each other's position. */
export interface EventsScope {
  url: string
  /** Sorted. */
  names: string[]
  memberId: string
  pairMemberId?: string
  teamId?: string
  channelId?: string
  pairId?: string
  runIds?: string[]
  filterKeys: Record<string, string>
}

export type Subject = Pick<EventsScope, 'url' | 'names'>

/** The part of a scope that is known without asking the room. */
export function subjectOf(address: string, specs: EventStreamSpec[]): Subject {
  const url = withoutTrailingSlashes(URL.canParse(address) ? new URL(address).href : address)
  return { url, names: specs.map(({ name }) => name).sort() }
}

/** The specs' anchors must be resolved: a reply and its root then give the same scope. */
export async function resolveScope(
  client: ZozuClient,
  specs: EventStreamSpec[],
  signal?: AbortSignal,
): Promise<EventsScope> {
  const subject = subjectOf(client.url, specs)
  const given = <Field extends keyof EventStreamSpec>(field: Field) => specs.find((spec) => spec[field])?.[field]
  const pairId = given('pairId')
  const seat = subject.names.includes(PAIR_EVENT) ? await seatInPair(client, pairId, signal) : undefined
  const caller = seat && specs.length === 1 ? { memberId: seat } : await memberInTeam(client, given('teamId'), signal)
  const runIds = [...new Set(given('runIds')?.map((runId) => runId.trim()))].filter(Boolean).sort()
  const filterOf = (name: string) => specs.find((spec) => spec.name === name)?.filter
  return {
    ...subject,
    memberId: caller.memberId,
    pairMemberId: specs.length > 1 ? seat : undefined,
    teamId: 'teamId' in caller ? caller.teamId : undefined,
    channelId: given('channelId'),
    pairId,
    runIds: runIds.length > 0 ? runIds : undefined,
    filterKeys: Object.fromEntries(subject.names.map((name) => [name, stableFilterKey(filterOf(name))])),
  }
}

export function stableFilterKey({ threadId, from, text, reasons = [] }: EventFilter = {}): string {
  return stableJson({
    threadId: threadId?.trim(),
    from: from && normalizeActorQuery(from),
    text: text?.toLowerCase(),
    reasons: reasons.length > 0 ? [...new Set(reasons)].sort() : undefined,
  })
}

export function scopesEqual(one: EventsScope, other: EventsScope): boolean {
  return stableJson(one) === stableJson(other)
}

export function formatSubject({ names, url }: Subject): string {
  return `${names.length > 1 ? `[${names.join(',')}]` : names[0]} @ ${url}`
}

export function formatScopeSummary(scope: EventsScope): string {
  const { memberId: member, pairMemberId: pairMember, teamId: team, channelId: channel, pairId: pair } = scope
  const keys = Object.entries(scope.filterKeys).filter(([, key]) => key !== NO_FILTER)
  const filtering =
    scope.names.length > 1 ? { filters: keys.map((entry) => entry.join('=')).join(';') } : { filter: keys[0]?.[1] }
  const facts = Object.entries({ member, pairMember, team, channel, pair, runs: scope.runIds?.join(','), ...filtering })
  return [formatSubject(scope), ...facts.filter(([, value]) => value).map((fact) => fact.join('='))].join(' ')
}

async function memberInTeam(client: ZozuClient, teamId: string | undefined, signal?: AbortSignal) {
  const { memberId, team } = await client.ask('members.me', { teamId }, vMember, signal)
  return { memberId: memberId.trim() || undetermined('member'), teamId: team.teamId }
}

async function seatInPair(client: ZozuClient, pairId: string | undefined, signal?: AbortSignal): Promise<string> {
  const { agents, people, runs } = await client.ask('pairs.get', { pairId }, vPair, signal)
  const own = Object.entries({ agent: agents, person: people, run: runs }).flatMap(([kind, seats]) =>
    seats.filter(({ you }) => you).map(({ id }) => `pair-${kind}:${id}`),
  )
  return own[0] ?? undetermined('Pair participant')
}

function undetermined(who: string): never {
  throw new ZozuApiError('unauthorized', 401, `Could not determine authenticated ${who} identity for --state-file.`)
}
