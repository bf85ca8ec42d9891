import { isRecord } from '@varlo/protocol/isRecord'
import { stableJson } from '@varlo/protocol/mcp/eventParams'
import { fitsLoosely } from '@varlo/protocol/shapes'
import { type Infer, v } from 'convex/values'
import { usageError } from '../errors'
import { SeenIds } from '../events/seenIds'
import { otherScopeError, readStateFile, StateStore } from '../events/state/stateStore'
import { cloneReplayState, type ReplayState } from '../webhooks/replayGuard'
import type { RemoteStream } from './remoteClient'

const vScope = v.object({ url: v.string(), name: v.string(), argsKey: v.string() })

type Scope = Infer<typeof vScope>

/** Where a remote stream stands. A poll and a subscription of the same stream can take turns with one file. */
export interface RemoteState {
  cursor: string | null
  seen: SeenIds
  replay: ReplayState
}

/** Where to start, and how to save. Without a path nothing is kept. */
export async function openRemoteState(path: string | undefined, url: string, stream: RemoteStream, cursor?: string) {
  const scope = buildRemoteEventsScope(url, stream)
  const saved = path ? await loadRemoteEventsState(path, scope) : undefined
  const store = path ? new StateStore(path) : undefined
  // Whoever starts elsewhere than at the saved cursor wants those events again.
  const goesOn = saved && (cursor ?? saved.cursor) === saved.cursor
  const start: RemoteState = {
    cursor: cursor ?? saved?.cursor ?? null,
    seen: goesOn ? saved.seen : new SeenIds(),
    replay: saved?.replay ?? { recent: [] },
  }
  const documentOf = ({ cursor, seen, replay }: RemoteState) => {
    return { version: 1, scope, cursor, seenEventIds: seen.list(), replay, updatedAt: new Date().toISOString() }
  }
  const save = async (getState: () => RemoteState) => store?.save(() => documentOf(getState()))
  return { start, savedCursor: saved?.cursor, save }
}

function buildRemoteEventsScope(address: string, stream: RemoteStream): Scope {
  const url = URL.canParse(address) ? new URL(address).href : address
  return { url, name: stream.name, argsKey: stableJson(stream.arguments ?? {}) }
}

async function loadRemoteEventsState(path: string, expected: Scope): Promise<RemoteState | undefined> {
  const document = await readStateFile(path, 'remote events state file')
  if (!document) return undefined
  const { version, scope, cursor, seenEventIds, replay } = document
  const invalid = (why: string) => usageError(`Invalid remote events state file "${path}": ${why}.`)
  if (version !== 1)
    throw usageError(`Unsupported remote events state file version in "${path}": expected 1, got ${version}.`)
  if (!isRecord(scope)) throw invalid('missing scope metadata')
  if (!fitsLoosely(vScope, scope)) throw invalid('malformed scope metadata')
  if (summaryOf(scope) !== summaryOf(expected)) throw otherScopeError(path, summaryOf(scope), summaryOf(expected))
  if (typeof cursor !== 'string' && cursor !== null) throw invalid('cursor must be a string or null')
  return { cursor, seen: new SeenIds(seenEventIds), replay: cloneReplayState(replay) }
}

function summaryOf({ name, url, argsKey }: Scope): string {
  return `${name} @ ${url} args=${argsKey}`
}
