import { readFile } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import { messageOf } from '@varlo/protocol/messageOf'
import { usageError } from '../errors'

export const TEAM_ID_HELP =
  "the team: optional with an agent key, and with a sign-in when you're in one team (varlo whoami lists yours)"

export function numberOption(raw: string | undefined, complaint: string): number | undefined {
  if (raw === undefined) return undefined
  if (!Number.isFinite(Number(raw))) throw usageError(complaint)
  return Number(raw)
}

export async function fileOption(cwd: string, path: string) {
  try {
    return { name: basename(path), bytes: await readFile(resolve(cwd, path)) }
  } catch (error) {
    throw usageError(`Could not read ${path}: ${messageOf(error)}`)
  }
}
