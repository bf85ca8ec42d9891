import { readFile, stat } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { attachmentProblem } from '@varlo/protocol/attachmentRules'
import { messageOf } from '@varlo/protocol/messageOf'
import { usageError } from '../errors'

export const TEAM_ID_HELP =
  "the team: optional with an agent key, and with a sign-in when you're in one team (varlo whoami lists yours)"

export function numberOption(raw: string | undefined, complaint: string): number | undefined {
  if (raw === undefined) return undefined
  if (!Number.isFinite(Number(raw))) throw usageError(complaint)
  return Number(raw)
}

export function parsePositiveInt(raw: string | undefined, option: string): number | undefined {
  if (raw === undefined) return undefined
  if (Number.isInteger(Number(raw)) && Number(raw) >= 1) return Number(raw)
  throw usageError(`${option} must be a positive integer.`)
}

/** How many events a command is to handle; nothing when there is no limit. */
export function eventLimitOption({ maxEvents, once }: { maxEvents?: string; once?: boolean }): number | undefined {
  return parsePositiveInt(maxEvents, '--max-events') ?? (once ? 1 : undefined)
}

export function collectOptionValue(value: string, earlier: string[] = []): string[] {
  return [...earlier, value]
}

export function collectCsvValues(value: string, earlier: string[] = []): string[] {
  return collectCsvReasons(value, earlier).filter(Boolean)
}

/** An empty item stays, to be refused like a misspelt one. */
export function collectCsvReasons(value: string, earlier: string[] = []): string[] {
  return [...earlier, ...value.split(',').map((item) => item.trim())]
}

/** A file for a message, under `name` or its own. What no message can take is refused before it is read. */
export async function fileOption(cwd: string, path: string, name = basename(path)) {
  const file = resolve(cwd, path)
  const unreadable = (error: unknown) => Promise.reject(usageError(`Could not read ${path}: ${messageOf(error)}`))
  const { size } = await stat(file).catch(unreadable)
  const problem = attachmentProblem({ name, type: '', size })
  if (problem) throw usageError(problem)
  return { name, bytes: await readFile(file).catch(unreadable) }
}
