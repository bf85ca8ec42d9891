import { statSync } from 'node:fs'
import type { RoomError } from '../RoomError'
import type { Room } from '../room'
import { damagedDatabase, Sqlite } from '../store/sqlite'
import { findsDamage } from './damageCheck'
import { forgetClose, lastClose, noteClose } from './lastClose'

// Checking a larger file would hold up every start.
const CHECK_UP_TO_BYTES = 32 * 1024 * 1024

export interface OpenedDatabase {
  sqlite: Sqlite
  /** It was copied or not closed, and is too large to have been read before the start. */
  isUnchecked: boolean
}

export async function openDatabase(path: string): Promise<OpenedDatabase> {
  const left = await lastClose(path)
  const sqlite = new Sqlite(path)
  const isSmall = statSync(path).size <= CHECK_UP_TO_BYTES
  if (isSmall || left === 'damaged') sqlite.checkForDamage()
  forgetClose(path)
  return { sqlite, isUnchecked: !isSmall && left === 'unknown' }
}

/** Resolves with an error when the database is damaged. The next start will look before it serves anybody. */
export async function checkInBackground(room: Room, path: string, end: AbortSignal): Promise<RoomError | undefined> {
  const letGo = await room.holdStill()
  const isDamaged = await findsDamage(path, end)
  letGo()
  if (!isDamaged) return undefined
  noteClose(path, 'damaged')
  return damagedDatabase(path)
}
