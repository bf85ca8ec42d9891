import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { DATABASE_FILE, FILES_FOLDER, KEY_FILES, ROOM_FILE } from '../local/dataFolder'
import { damagedRoom, RoomError } from '../RoomError'

/**
 * Refuses a folder without a room, unless one may be made there. What is left of a room, as by a copy that was cut off,
 * is no place for a new one: that would take the old one's computers for strangers, and they would end their agents.
 */
export function requireRoom(dataFolder: string, mayMake = false): void {
  // In this order: a room that is just being made has its database before anything else.
  const remains = [...KEY_FILES, FILES_FOLDER, ROOM_FILE].find((name) => existsSync(join(dataFolder, name)))
  if (statSync(join(dataFolder, DATABASE_FILE), { throwIfNoEntry: false })?.size) return
  if (remains) throw damagedRoom(dataFolder, `it has ${remains}, but ${DATABASE_FILE} is missing or empty`)
  if (mayMake) return
  const sentence = `There's no room in ${dataFolder}: put its folder back, or make a new room with \`npx varlo-room start\`.`
  throw new RoomError('no_room', sentence)
}
