import { isRecord } from '@varlo/protocol/isRecord'
import { messageOf } from '@varlo/protocol/messageOf'
import { readIfThere } from '@varlo/protocol/node/readIfThere'
import { usageError } from '../errors'
import { cloneReplayState, isReplayEntry, type ReplayState } from './replayGuard'

/** Nothing when there is no such file. A damaged one is refused: read as empty, it would let replays in. */
export async function loadReplayState(path: string): Promise<ReplayState | undefined> {
  const text = await readIfThere(path)
  if (text === undefined) return undefined
  const invalid = (why: string) => usageError(`Invalid webhook replay state file ${path}: ${why}.`)
  let saved: unknown
  try {
    saved = JSON.parse(text)
  } catch (error) {
    throw invalid(`not valid JSON (${messageOf(error)})`)
  }
  if (!isRecord(saved)) throw invalid('expected a JSON object')
  if (!Array.isArray(saved.recent)) throw invalid('missing recent array')
  if (!saved.recent.every(isReplayEntry)) throw invalid('malformed recent entry')
  if (saved.floorSec !== undefined && !Number.isFinite(saved.floorSec)) throw invalid('floorSec must be a number')
  return cloneReplayState(saved)
}
