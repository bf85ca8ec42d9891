import { isRecord } from '@varlo/protocol/isRecord'
import { MESSAGE_EVENT, PAIR_EVENT, RUN_EVENT } from '@varlo/protocol/mcp/events'
import { fitsLoosely, oneOf } from '@varlo/protocol/shapes'
import { type Infer, v } from 'convex/values'
import { usageError } from '../../errors'
import { SeenIds } from '../seenIds'
import { type EventsScope, formatScopeSummary, formatSubject, type Subject } from './scope'
import { otherScopeError, readStateFile } from './stateStore'

// One stream is kept in a file of version 1, several in one of version 2. Inside, both are the same record.

const vName = oneOf(MESSAGE_EVENT, RUN_EVENT, PAIR_EVENT)
const vBinding = v.object({
  url: v.string(),
  memberId: v.string(),
  teamId: v.optional(v.string()),
  channelId: v.optional(v.string()),
  pairId: v.optional(v.string()),
  runIds: v.optional(v.array(v.string())),
})
const vSingleScope = vBinding.extend({ name: vName, filterKey: v.string() })
const vMultiScope = vBinding.extend({
  names: v.array(vName),
  pairMemberId: v.optional(v.string()),
  filterKeys: v.record(v.string(), v.any()),
})

export interface StreamState {
  cursor: string | null
  seen: SeenIds
}

export interface EventsState {
  scope: EventsScope
  streams: Record<string, StreamState>
}

type Document = Record<string, unknown>
type Refuse = (why: string) => never

/** Nothing when there is no such file. One that is damaged, or is about something else, is refused. */
export async function loadEventsState(path: string, subject: Subject): Promise<EventsState | undefined> {
  const document = await readStateFile(path, 'events state file')
  if (!document) return undefined
  const isSingle = subject.names.length === 1
  checkVersion(path, document.version, isSingle)
  const refuse: Refuse = (why) => {
    throw usageError(`Invalid events state file "${path}": ${why}.`)
  }
  if (!isRecord(document.scope)) refuse('missing scope metadata')
  const state = isSingle ? readSingle(document, refuse) : readMulti(document, refuse)
  if (formatSubject(state.scope) === formatSubject(subject)) return state
  throw otherScopeError(path, formatScopeSummary(state.scope), formatSubject(subject))
}

export function documentOf({ scope, streams }: EventsState): object {
  const { url, names, filterKeys, ...binding } = scope
  const each = <Value>(pick: (stream: StreamState) => Value) =>
    Object.fromEntries(names.map((name) => [name, pick(streams[name] ?? { cursor: null, seen: new SeenIds() })]))
  const [cursors, seenEventIds] = [each(({ cursor }) => cursor), each(({ seen }) => seen.list())]
  const updatedAt = new Date().toISOString()
  if (names.length > 1) return { version: 2, scope, cursors, seenEventIds, updatedAt }
  const [name = ''] = names
  const single = { url, name, ...binding, filterKey: filterKeys[name] }
  return { version: 1, scope: single, cursor: cursors[name], seenEventIds: seenEventIds[name], updatedAt }
}

function checkVersion(path: string, version: unknown, isSingle: boolean): void {
  const [expected, other] = isSingle ? [1, 2] : [2, 1]
  if (version === expected) return
  if (version !== other) {
    throw usageError(`Unsupported events state file version in "${path}": expected ${expected}, got ${version}.`)
  }
  const kindOf = (number: number) => `a ${number === 1 ? 'single-stream' : 'multi-stream (--event)'} subscription`
  throw usageError(
    `State file "${path}" belongs to ${kindOf(other)} (version ${other}), not ${kindOf(expected)}. Use a separate --state-file.`,
  )
}

function readSingle({ scope, cursor, seenEventIds }: Document, refuse: Refuse): EventsState {
  if (!fitsLoosely(vSingleScope, scope) || !scope.memberId.trim()) refuse('malformed scope metadata')
  if (typeof cursor !== 'string' && cursor !== null) refuse('cursor must be a string or null')
  const { name, filterKey } = scope
  return {
    scope: { ...bindingOf(scope), names: [name], filterKeys: { [name]: filterKey } },
    streams: { [name]: { cursor, seen: new SeenIds(seenEventIds) } },
  }
}

function readMulti({ scope, cursors, seenEventIds }: Document, refuse: Refuse): EventsState {
  const malformed = 'malformed multi-stream scope metadata'
  if (!fitsLoosely(vMultiScope, scope)) refuse(malformed)
  const pairMemberId = scope.pairMemberId?.trim()
  if (scope.names.length < 2 || !scope.memberId.trim() || pairMemberId === '') refuse(malformed)
  const names = [...new Set(scope.names)].sort()
  if (names.length < 2) refuse('multi-stream scope requires at least two streams')
  if (names.includes(PAIR_EVENT) && !pairMemberId) refuse('missing pairMemberId in multi-stream scope')
  const filterKeys = names.map((name) => {
    const key: unknown = scope.filterKeys[name]
    return [name, typeof key === 'string' ? key : refuse(`malformed filterKeys for ${name}`)]
  })
  if (!isRecord(cursors)) refuse('cursors must be an object')
  if (!isRecord(seenEventIds)) refuse('seenEventIds must be an object keyed by stream name')
  const streams = names.map((name) => {
    const [{ [name]: cursor = null }, { [name]: ids = [] }] = [cursors, seenEventIds]
    if (typeof cursor !== 'string' && cursor !== null) refuse(`cursor for ${name} must be a string or null`)
    if (!Array.isArray(ids)) refuse(`seenEventIds for ${name} must be an array`)
    return [name, { cursor, seen: new SeenIds(ids) }]
  })
  return {
    scope: { ...bindingOf(scope), names, pairMemberId, filterKeys: Object.fromEntries(filterKeys) },
    streams: Object.fromEntries(streams),
  }
}

function bindingOf({ url, memberId, teamId, channelId, pairId, runIds }: Infer<typeof vBinding>) {
  return {
    url,
    memberId: memberId.trim(),
    teamId,
    channelId,
    pairId,
    runIds: runIds?.length ? runIds.toSorted() : undefined,
  }
}
