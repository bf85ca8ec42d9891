import { existsSync, realpathSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { isRecord } from '@varlo/protocol/isRecord'
import { retryWhileBusy } from '@varlo/protocol/node/whileBusy'

/** Has the room's watcher put another folder in the place of its own. */
export const SWAP_PATH = '/local/swap-folder'

export interface FolderSwap {
  /** What is to be the room's folder. It lies beside that one, so that a rename is enough. */
  next: string
  /** Where the room's present folder goes. It also names the swap. */
  before: string
}

export interface SwapOutcome {
  before: string
  /** Why all is as it was. */
  failure?: string
}

export function readSwap(value: unknown): FolderSwap | undefined {
  const { next, before } = isRecord(value) ? value : {}
  return typeof next === 'string' && typeof before === 'string' ? { next, before } : undefined
}

export function readOutcome(value: unknown): SwapOutcome | undefined {
  const { before, failure } = isRecord(value) ? value : {}
  if (typeof before !== 'string') return undefined
  return { before, ...(typeof failure === 'string' && { failure }) }
}

/** Only while no host has the folder open. When it fails, all is as it was. */
export async function swapFolders(dataFolder: string, { next, before }: FolderSwap): Promise<void> {
  const place = placeOf(dataFolder)
  const hasRoom = existsSync(place)
  if (hasRoom) await move(place, before)
  try {
    await move(next, place)
  } catch (error) {
    if (hasRoom) await move(before, place)
    throw error
  }
}

/** A link that leads to the folder stays, and with it the disk on which the room lies. */
export function placeOf(dataFolder: string): string {
  return existsSync(dataFolder) ? realpathSync.native(dataFolder) : dataFolder
}

function move(from: string, to: string): Promise<void> {
  return retryWhileBusy(() => rename(from, to))
}
