/*
 * Loads the saved state and refuses a file that can't be relied on. The text is parsed as JSON,
 * then checked for version, pair, records, pending creates and task project in that order, and the
 * first fault is thrown with the file's path. Only then are the parts put together into one state.
 */
import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { readIfThere } from '@varlo/protocol/node/readIfThere'
import type { ZodType } from 'zod'
import { type BoardSyncState, MARKS, METADATA, PENDING, RECORD, type Scope, TASKS } from './format'

/** Nothing when there is no file. A file that is damaged, or another pair's, is an error. */
export async function loadBoardSyncState(path: string, scope: Scope): Promise<BoardSyncState | undefined> {
  const text = await readIfThere(path)
  if (text === undefined) return undefined
  const file = parse(path, text)
  if (!isRecord(file)) throw invalid(path, 'expected a JSON object')
  // Comes before any schema, so a file of another version is reported as that and not as damaged.
  if (file.version !== 1) {
    throw new Error(`Unsupported bridge state file version in ${path}: expected 1, found ${String(file.version)}.`)
  }
  const metadata = read(path, METADATA, file, 'missing required bridge metadata')
  requireSamePair(path, metadata, scope)
  if (!Array.isArray(file.records)) throw invalid(path, 'records must be an array')
  const records = read(path, RECORD.array(), file.records, 'malformed record entry')
  const pending = read(path, PENDING, file, 'malformed pending sync metadata')
  const tasks = read(path, TASKS.optional(), file.tasks, 'malformed task sync metadata')
  // Matters only when this run syncs tasks. Otherwise the saved tasks are still returned whatever
  // their project, so that they aren't lost at the next save.
  if (tasks && scope.syncTasks) requireSameProject(path, tasks.projectId, scope.projectId)
  // The schemas strip keys they don't know, so each spread adds just its own part of the file.
  return { version: 1, ...metadata, ...MARKS.parse(file), ...pending, records, tasks }
}

function parse(path: string, text: string): unknown {
  try {
    return JSON.parse(text)
  } catch (error) {
    throw invalid(path, `not valid JSON (${messageOf(error)})`)
  }
}

/**
 * Reports `fault` alone: zod's own list of issues is dropped, so the message doesn't say which
 * field failed.
 */
function read<T>(path: string, shape: ZodType<T>, value: unknown, fault: string): T {
  const result = shape.safeParse(value)
  if (!result.success) throw invalid(path, fault)
  return result.data
}

function requireSamePair(path: string, saved: Scope, wanted: Scope): void {
  if ((['boardBase', 'boardChannel', 'varloChannelId'] as const).every((key) => saved[key] === wanted[key])) return
  const pair = (scope: Scope) => `(${scope.boardBase} #${scope.boardChannel} <-> ${scope.varloChannelId})`
  throw new Error(
    `Bridge state file ${path} belongs to ${pair(saved)}, not ${pair(wanted)}. ` +
      'Use a separate --state-file per channel bridge.',
  )
}

/**
 * An absent project id means the team's board. Two absent ids therefore match, while a file saved
 * without a project is refused for a run that names one.
 */
function requireSameProject(path: string, saved = '(team board)', wanted = '(team board)'): void {
  if (saved === wanted) return
  throw new Error(
    `Bridge state file ${path} task sync belongs to project ${saved}, not ${wanted}. ` +
      'Use a separate --state-file per project.',
  )
}

function invalid(path: string, fault: string): Error {
  return new Error(`Invalid bridge state file ${path}: ${fault}.`)
}
