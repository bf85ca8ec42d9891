import { systemErrorCode } from '@varlo/protocol/node/systemErrorCode'

/** A start that fails ends with one sentence that says what to do. */
export function reportFailure(error: unknown): void {
  if (systemErrorCode(error) === 'ENOSPC') console.error('The disk is full: free some space, then start again.')
  else console.error(error instanceof Error ? error.message : error)
  process.exitCode = 1
}
