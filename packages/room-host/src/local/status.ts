import { createHmac, randomUUID } from 'node:crypto'
import { askRoom } from './askRoom'
import { type LocalRoom, readLocalRoom, readOwnerKey, roomDataFolder } from './dataFolder'

export const STATUS_PATH = '/local/status'

const STATUS_TIMEOUT_MS = 3000

/** The room, if it answers. It must prove that it knows the owner key: anything may have taken a stopped room's port. */
export async function runningLocalRoom(dataFolder = roomDataFolder()): Promise<LocalRoom | undefined> {
  const room = readLocalRoom(dataFolder)
  if (!room) return undefined
  const challenge = randomUUID()
  try {
    const address = `${room.siteUrl}${STATUS_PATH}?challenge=${challenge}`
    const { proof } = await askRoom(address, { timeoutMs: STATUS_TIMEOUT_MS })
    // The file may have been written anew since it was read, by a room that was just starting.
    return proof === proofOf(readOwnerKey(room), challenge) ? readLocalRoom(dataFolder) : undefined
  } catch {
    return undefined
  }
}

export function proofOf(ownerKey: string, challenge: string): string {
  return createHmac('sha256', ownerKey).update(`status ${challenge}`).digest('base64url')
}
