import { isRecord } from '@varlo/protocol/isRecord'
import type { QueryUpdate, WatchedQuery } from '../engine/watcher'
import type { FunctionError } from '../functions/call'
import { MAX_VALUE_LEVELS } from '../transaction/limits'
import type { JsonObject } from '../values/json'

export type QueryChange = { queryId: number; added?: WatchedQuery }
export type FunctionRequest = { type: 'Mutation' | 'Action'; requestId: number; name: string; args: JsonObject }

/** Everything that a client may send over its WebSocket. */
export type ClientMessage =
  | { type: 'Connect'; sessionId: string; observedTimestamp: bigint }
  | { type: 'Authenticate'; baseVersion: number; token: string | undefined }
  | { type: 'ModifyQuerySet'; baseVersion: number; newVersion: number; changes: QueryChange[] }
  | FunctionRequest
  | { type: 'Event' }

export type Version = { querySet: number; identity: number; ts: bigint }

/** Throws for anything that the `convex` package would not send. */
export function readMessage(text: string): ClientMessage {
  const message = record(JSON.parse(text))
  const { type } = message
  switch (type) {
    case 'Mutation':
    case 'Action':
      return { type, requestId: count(message.requestId), ...readCall(message) }
    case 'ModifyQuerySet': {
      const changes = Array.isArray(message.modifications) ? message.modifications.map(readChange) : malformed()
      return { type, baseVersion: count(message.baseVersion), newVersion: count(message.newVersion), changes }
    }
    case 'Authenticate': {
      const token = message.tokenType === 'None' ? undefined : string(message.value)
      return { type, baseVersion: count(message.baseVersion), token }
    }
    case 'Connect': {
      const observed = message.maxObservedTimestamp
      const observedTimestamp = observed ? Buffer.from(string(observed), 'base64').readBigInt64LE() : 0n
      return { type, sessionId: string(message.sessionId), observedTimestamp }
    }
    case 'Event':
      return { type }
    default:
      return malformed()
  }
}

/** Takes parsed JSON: the argument object, alone or in a list. */
export function readArguments(value: unknown): JsonObject | undefined {
  const args = (Array.isArray(value) ? value[0] : value) ?? {}
  return isRecord(args) && isJson(args, MAX_VALUE_LEVELS) ? args : undefined
}

// Results are JSON text already, and often large: they are set into the message, not parsed and written again.
export function transition(start: Version, end: Version, removed: number[], updates: QueryUpdate[]): string {
  const modifications = [
    ...removed.map((queryId) => JSON.stringify({ type: 'QueryRemoved', queryId })),
    ...updates.map(({ queryId, result, journal }) => {
      const common = { queryId, journal, logLines: [] }
      if (typeof result === 'string') return withJson({ type: 'QueryUpdated', ...common }, 'value', result)
      return JSON.stringify({ type: 'QueryFailed', ...common, errorMessage: result.message, errorData: result.data })
    }),
  ]
  const startVersion = { ...start, ts: encodeTimestamp(start.ts) }
  const endVersion = { ...end, ts: encodeTimestamp(end.ts) }
  return withJson({ type: 'Transition', startVersion, endVersion }, 'modifications', `[${modifications.join(',')}]`)
}

export function success({ type, requestId }: FunctionRequest, result: string, timestamp: bigint): string {
  const ts = encodeTimestamp(timestamp)
  return withJson({ type: `${type}Response`, requestId, success: true, ts, logLines: [] }, 'result', result)
}

export function failure({ type, requestId }: FunctionRequest, { message, data }: FunctionError): string {
  const response = { type: `${type}Response`, requestId, success: false, logLines: [] }
  return JSON.stringify({ ...response, result: message, errorData: data })
}

// It came from `JSON.parse`, so only its depth is in doubt: too deep a value would overflow the stack further in.
function isJson(value: object, levelsLeft: number): value is JsonObject {
  const isInner = (item: unknown) => typeof item !== 'object' || item === null || isJson(item, levelsLeft - 1)
  return levelsLeft > 0 && Object.values(value).every(isInner)
}

function withJson(fields: object, name: string, json: string): string {
  return `${JSON.stringify(fields).slice(0, -1)},"${name}":${json}}`
}

function encodeTimestamp(timestamp: bigint): string {
  const bytes = Buffer.allocUnsafe(8)
  bytes.writeBigUInt64LE(timestamp)
  return bytes.toString('base64')
}

function readChange(value: unknown): QueryChange {
  const change = record(value)
  const queryId = count(change.queryId)
  if (change.type === 'Remove') return { queryId }
  return { queryId, added: { ...readCall(change), journal: change.journal ? string(change.journal) : null } }
}

function readCall(message: Record<string, unknown>): { name: string; args: JsonObject } {
  return { name: string(message.udfPath), args: readArguments(message.args) ?? malformed() }
}

function record(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : malformed()
}

function string(value: unknown): string {
  return typeof value === 'string' ? value : malformed()
}

function count(value: unknown): number {
  return typeof value === 'number' && Number.isSafeInteger(value) && value >= 0 ? value : malformed()
}

function malformed(): never {
  throw new Error('This is no message of the sync protocol.')
}
