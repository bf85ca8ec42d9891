import { replacePrivateJson } from '@varlo/protocol/node/replaceFile'
import type { BoardSyncState } from './format'
import { pruneBoardSyncState } from './pruning'

export interface StateWriter {
  schedule(): void
  /** Waits for a write that holds every change made so far, and fails with it. */
  flush(): Promise<void>
}

/** One write at a time. All who ask during a write share the next, whose snapshot is built when it begins. */
export function createBoardSyncStateWriter(
  path: string,
  buildSnapshot: () => BoardSyncState,
  onError: (error: unknown) => void,
): StateWriter {
  let running: Promise<void> = Promise.resolve()
  let next: Promise<void> | undefined

  function flush(): Promise<void> {
    if (next) return next
    next = running.then(() => {
      next = undefined
      return replacePrivateJson(path, pruneBoardSyncState(buildSnapshot()))
    })
    running = next.catch(onError)
    return next
  }

  return { flush, schedule: () => void flush() }
}
