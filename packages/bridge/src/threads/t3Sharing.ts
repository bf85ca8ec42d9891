/*
 * Keeps which T3 Code threads are picked for sharing, in a file that counts for one pairing only.
 * What is saved carries the version and the pairing's ids, and loading checks both before it takes
 * over the environment and its threads. Picks pass through `pickOf` on loading, which bounds their
 * texts.
 */
import { readFile, rm } from 'node:fs/promises'
import { isRecord } from '@varlo/protocol'
import { parseJson } from '@varlo/protocol/json'
import { isT3Id, readShareRequest, T3_PICKS_MAX, type T3Pick, type T3ShareRequest } from '@varlo/protocol/t3Sharing'
import { LocalRequestError } from '../local/localErrors'
import { isSavedFor, type PairingIds, saveCompactJson } from './savedFile'

const FILE_VERSION = 1
const TEXT_LENGTH_MAX = 200

export type T3Choice = { environmentId: string; threads: T3Pick[] }

/** A file that can't be read shares nothing, and stays for the next save to replace. */
export async function loadT3Sharing(file: string, pairing: PairingIds | undefined): Promise<T3Choice | undefined> {
  const saved = parseJson(await readFile(file, 'utf8').catch(() => ''))
  if (saved === undefined) return undefined
  if (
    pairing &&
    isSavedFor(saved, FILE_VERSION, pairing) &&
    isT3Id(saved.environmentId) &&
    Array.isArray(saved.threads)
  ) {
    // Broken entries are dropped one by one, before the cut, so they don't use up places under
    // `T3_PICKS_MAX`.
    const threads = saved.threads.flatMap((entry) =>
      isRecord(entry) && isT3Id(entry.id) ? pickOf(entry.id, entry) : [],
    )
    return { environmentId: saved.environmentId, threads: threads.slice(0, T3_PICKS_MAX) }
  }
  // Reached when the JSON parsed but there is no pairing, or the content doesn't fit it.
  await rm(file, { force: true })
  return undefined
}

export function saveT3Sharing(file: string, pairing: PairingIds, choice: T3Choice): Promise<void> {
  return saveCompactJson(file, { v: FILE_VERSION, ...pairing, ...choice })
}

export function parseShareRequest(value: unknown): T3ShareRequest {
  const request = readShareRequest(value)
  if (typeof request === 'string') throw new LocalRequestError(`Invalid T3 Code sharing request: ${request}.`)
  return request
}

/**
 * A title of 250 characters keeps its first 200; one that isn't a string becomes undefined.
 */
export function pickOf(id: string, { title, project }: { title?: unknown; project?: unknown }): T3Pick {
  const short = (text: unknown) => (typeof text === 'string' ? text.slice(0, TEXT_LENGTH_MAX) : undefined)
  return { id, title: short(title), project: short(project) }
}
