import { newChallenge } from '@varlo/protocol/roomProof'
import { askRoom } from './askRoom'
import { type LocalRoom, readLocalRoom, readOwnerKey, roomDataFolder } from './dataFolder'
import { proofsFor } from './proofs'

export const STATUS_PATH = '/local/status'

const STATUS_TIMEOUT_MS = 3000

export async function runningLocalRoom(dataFolder = roomDataFolder()): Promise<LocalRoom | undefined> {
  return (await askStatus(dataFolder))?.room
}

/** Nothing unless the room answers and proves that it knows the owner key: anything may have taken its port. */
export async function askStatus(dataFolder: string): Promise<{ room: LocalRoom; isOutdated: boolean } | undefined> {
  const room = readLocalRoom(dataFolder)
  if (!room) return undefined
  const challenge = newChallenge(new URL(room.siteUrl).port)
  try {
    const address = `${room.siteUrl}${STATUS_PATH}?challenge=${challenge}`
    const { proof, folderProof, pid, isOutdated } = await askRoom(address, { timeoutMs: STATUS_TIMEOUT_MS })
    const expected = proofsFor(readOwnerKey(room), dataFolder)(challenge)
    // A room of an older build proves no folder.
    const isOfFolder = folderProof === undefined || folderProof === expected.folderProof
    if (proof !== expected.proof || !isOfFolder || typeof pid !== 'number') return undefined
    // A room that has only just started may not have put its own process into the file yet.
    return { room: { ...room, pid }, isOutdated: isOutdated === true }
  } catch {
    return undefined
  }
}
