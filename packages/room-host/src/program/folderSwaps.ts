import { type FolderSwap, type SwapOutcome, swapFolders } from '../local/folderSwap'
import { asRoomError, type RoomError } from '../RoomError'

interface HostEnd {
  wasReady: boolean
  failure?: RoomError
  swap?: FolderSwap
}

/** Puts another folder in the place of the room's own between two hosts, and takes it back when no host starts on it. */
export class FolderSwaps {
  last: SwapOutcome | undefined
  private trial: FolderSwap | undefined

  constructor(private readonly dataFolder: string) {}

  /** Answers whether the host ended for a swap, so that the next one has to start at once. */
  async follow({ wasReady, failure, swap }: HostEnd): Promise<boolean> {
    const { dataFolder, trial } = this
    // Someone who looks for the room may have the database open for a moment.
    if (failure?.code === 'already_running') return false
    this.trial = undefined
    if (swap) {
      try {
        await swapFolders(dataFolder, swap)
        this.trial = swap
        this.last = { before: swap.before }
      } catch (error) {
        this.last = { before: swap.before, failure: asRoomError(error, dataFolder).message }
      }
      return true
    }
    if (!trial || wasReady) return false
    await swapFolders(dataFolder, { next: trial.before, before: trial.next })
    this.last = { before: trial.before, failure: failure?.message ?? 'The room ended as it started on that folder.' }
    return true
  }
}
