import { messageOf } from '@varlo/protocol/messageOf'
import { isDiskFull } from '@varlo/room-host/RoomError'

/** A start that fails ends with one sentence that says what to do. */
export function reportFailure(error: unknown): void {
  // The window and the room start side by side, and one cause can fail both.
  if (process.exitCode) return
  console.error(isDiskFull(error) ? 'The disk is full: free some space, then start again.' : messageOf(error))
  process.exitCode = 1
}
