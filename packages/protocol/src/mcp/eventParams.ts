import { isRecord } from '../isRecord'
import {
  EventsProtocolError,
  invalidParams,
  type LocalMcpEventName,
  MCP_EVENTS_ERROR,
  MESSAGE_EVENT,
  PAIR_EVENT,
  TASK_EVENT,
} from './events'

const DEFAULT_MAX_EVENTS = 50
const MOST_EVENTS = 100

export interface StreamArguments {
  teamId?: string
  channelId?: string
  runIds?: string[]
  pairId?: string
  projectId?: string
  readyOnly?: boolean
}

type Params = Record<string, unknown>

export function readEventName<Name extends string>({ name }: Params, offered: readonly Name[]): Name {
  if (!isFilled(name)) throw invalidParams('params.name must be a non-empty string.')
  const known = offered.find((other) => other === name)
  if (known) return known
  throw new EventsProtocolError(MCP_EVENTS_ERROR.NOT_FOUND, `Unknown event type: ${name}`, { kind: 'event' })
}

export function readMaxAge({ maxAgeMs }: Params): number | undefined {
  return readNumber(maxAgeMs, (ms) => ms >= 0, 'maxAgeMs must be a non-negative number.')
}

export function readMaxEvents({ maxEvents }: Params): number | undefined {
  return readNumber(maxEvents, (count) => count >= 1, 'maxEvents must be a positive number.')
}

export function readDuration(params: Params, name: string): number | undefined {
  return readNumber(params[name], (ms) => ms > 0, `${name} must be a positive number.`)
}

export function eventLimit(maxEvents = DEFAULT_MAX_EVENTS): number {
  return Math.min(Math.max(Math.floor(maxEvents), 1), MOST_EVENTS)
}

/** How soon a reader that polls should ask again. */
export function nextPollMs(hasMore: boolean): number {
  return hasMore ? 1000 : 5000
}

export function parseArguments(name: LocalMcpEventName, raw: unknown): StreamArguments {
  const given = raw ?? {}
  if (!isRecord(given)) throw invalidParams('arguments must be an object.')
  if (name === PAIR_EVENT) return { pairId: requireText(given, 'pairId').trim() }
  const optional = (field: string) => (given[field] === undefined ? undefined : requireText(given, field))
  const teamId = optional('teamId')
  if (name === MESSAGE_EVENT) return { teamId, channelId: optional('channelId') }
  const { readyOnly, runIds } = given
  if (name === TASK_EVENT) {
    const projectId = optional('projectId')?.trim()
    if (readyOnly === undefined || typeof readyOnly === 'boolean') return { teamId, projectId, readyOnly }
    throw invalidParams('arguments.readyOnly must be a boolean.')
  }
  if (runIds === undefined || (Array.isArray(runIds) && runIds.every(isFilled))) return { teamId, runIds }
  throw invalidParams('arguments.runIds must be an array of non-empty strings.')
}

/** The same text for values that differ only in the order of their objects' members. */
export function stableJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stableJson).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value) ?? 'null'
  const names = Object.keys(value).filter((name) => value[name] !== undefined)
  const members = names.sort().map((name) => `${JSON.stringify(name)}:${stableJson(value[name])}`)
  return `{${members.join(',')}}`
}

function readNumber(value: unknown, fits: (number: number) => boolean, complaint: string): number | undefined {
  if (value === undefined || (typeof value === 'number' && Number.isFinite(value) && fits(value))) return value
  throw invalidParams(complaint)
}

function requireText(given: Params, field: string): string {
  const value = given[field]
  if (isFilled(value)) return value
  throw invalidParams(`arguments.${field} must be a non-empty string.`)
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== ''
}
