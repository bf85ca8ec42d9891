import { newChallenge } from '@varlo/protocol/roomProof'
import { askRoom } from './askRoom'
import { type LocalRoom, readLocalRoom, readOwnerKey, roomDataFolder } from './dataFolder'
import { readOutcome, type SwapOutcome } from './folderSwap'
import { proofsFor } from './proofs'

export const STATUS_PATH = '/local/status'

const STATUS_TIMEOUT_MS = 3000

export async function runningLocalRoom(dataFolder = roomDataFolder()): Promise<LocalRoom | undefined> {
  return (await askStatus(dataFolder))?.room
}

interface Status {
  room: LocalRoom
  /** It was built anew since its start, or runs from another folder that holds an earlier build than this one. */
  isOutdated: boolean
  /** Early builds prove to know the key alone, and a copy of the folder has the same one. */
  isOfFolder: boolean
  lastSwap: SwapOutcome | undefined
}

/** Nothing unless the room answers and proves that it knows the owner key: anything may have taken its port. */
export async function askStatus(dataFolder: string): Promise<Status | undefined> {
  const room = readLocalRoom(dataFolder)
  if (!room) return undefined
  const challenge = newChallenge(new URL(room.siteUrl).port)
  try {
    const address = `${room.siteUrl}${STATUS_PATH}?challenge=${challenge}`
    const { proof, folderProof, pid, isOutdated, lastSwap } = await askRoom(address, { timeoutMs: STATUS_TIMEOUT_MS })
    const expected = proofsFor(readOwnerKey(room), dataFolder)(challenge)
    const isOfFolder = folderProof === expected.folderProof
    if (proof !== expected.proof || typeof pid !== 'number') return undefined
    if (folderProof !== undefined && !isOfFolder) return undefined
    return {
      // A room that has only just started may not have put its own process into the file yet.
      room: { ...room, pid },
      isOutdated: isOutdated === true || lastSwap === undefined,
      isOfFolder,
      lastSwap: readOutcome(lastSwap),
    }
  } catch {
    return undefined
  }
}
