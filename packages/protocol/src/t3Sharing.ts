import { isRecord } from './isRecord'

// What a bridge and the app on the same computer say about its T3 Code threads. None of it goes to the room.

export const T3_ID = /^[A-Za-z0-9_.:-]{1,200}$/
export const T3_PICKS_MAX = 500
const ROWS_MAX = 2_000
export const T3_THREAD_STATES = ['working', 'waiting', 'done', 'failed', 'stopped', 'idle'] as const
const T3_LIST_STATES = ['ready', 'connecting', 'needs_pairing', 'not_paired', 'sharing_stopped', 'no_t3'] as const

export type T3ThreadState = (typeof T3_THREAD_STATES)[number]
export type T3Pick = { id: string; title?: string; project?: string }

export type T3ThreadRow = {
  id: string
  title: string
  projectId?: string
  project: string
  projectRoot?: string
  state: T3ThreadState
  updatedAt?: string
  shared: boolean
  /** Launched for a run of the room, and so shared whatever is picked. */
  fromZozu: boolean
}

export type T3Catalog = { state: (typeof T3_LIST_STATES)[number]; environmentId?: string; threads: T3ThreadRow[] }

/** The answer to `t3-threads` and `t3-share`. */
export type T3ThreadList = T3Catalog & {
  machineId: string | null
  revision: number
  /** Picked here, but not in T3 Code's list now. */
  missing: T3Pick[]
  /** How many threads were picked in another T3 Code environment. */
  otherEnvironment?: number
}

/** Names every thread to share, and the list that the choice was made from. */
export type T3ShareRequest = { machineId: string; environmentId: string; revision: number; threads: string[] }

export function isT3Id(value: unknown): value is string {
  return typeof value === 'string' && T3_ID.test(value)
}

/** The request, or the name of its first wrong field. */
export function readShareRequest(value: unknown): T3ShareRequest | string {
  if (!isRecord(value)) return 'not an object'
  const { machineId, environmentId, revision, threads } = value
  if (typeof machineId !== 'string' || machineId === '' || machineId.length > 200) return 'machineId'
  if (!isT3Id(environmentId)) return 'environmentId'
  if (typeof revision !== 'number' || !Number.isSafeInteger(revision) || revision < 0) return 'revision'
  if (!Array.isArray(threads) || threads.length > T3_PICKS_MAX || !threads.every(isT3Id)) return 'threads'
  return { machineId, environmentId, revision, threads: [...new Set(threads)] }
}

/** Nothing for an answer that is no list: that must never read as "nothing to share". */
export function readT3ThreadList(value: unknown): T3ThreadList | undefined {
  const state = T3_LIST_STATES.find((known) => isRecord(value) && value.state === known)
  if (!state || !isRecord(value)) return undefined
  return {
    state,
    machineId: typeof value.machineId === 'string' ? value.machineId : null,
    revision: aboveZero(value.revision) ?? 0,
    environmentId: isT3Id(value.environmentId) ? value.environmentId : undefined,
    threads: entriesOf(value.threads, ROWS_MAX).flatMap(readRow),
    missing: entriesOf(value.missing, T3_PICKS_MAX).map(readPick),
    otherEnvironment: aboveZero(value.otherEnvironment),
  }
}

type Entry = Record<string, unknown> & { id: string }

function entriesOf(list: unknown, most: number): Entry[] {
  const entries: unknown[] = Array.isArray(list) ? list.slice(0, most) : []
  return entries.filter((entry): entry is Entry => isRecord(entry) && isT3Id(entry.id))
}

function readRow(entry: Entry): T3ThreadRow[] {
  const state = T3_THREAD_STATES.find((known) => known === entry.state)
  if (!state) return []
  const { id, title = 'Untitled thread', project = 'No repo' } = readPick(entry)
  const time = cleaned(entry.updatedAt, 40)
  const updatedAt = time && /^\d{4}-\d\d-\d\d/.test(time) && !Number.isNaN(Date.parse(time)) ? time : undefined
  const fromZozu = entry.fromZozu === true
  const projectRoot = cleaned(entry.projectRoot, 1000) || undefined
  return [{ id, title, project, projectRoot, state, updatedAt, shared: fromZozu || entry.shared === true, fromZozu }]
}

function readPick({ id, title, project }: Entry): T3Pick {
  return { id, title: cleaned(title, 300)?.trim() || undefined, project: cleaned(project, 300)?.trim() || undefined }
}

/** Titles are written by agents, and are shown in a terminal too. */
function cleaned(text: unknown, length: number): string | undefined {
  return typeof text === 'string' ? text.slice(0, length).replace(/\p{Cc}/gu, ' ') : undefined
}

function aboveZero(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isSafeInteger(value) && value > 0 ? value : undefined
}
