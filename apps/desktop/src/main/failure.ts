import { messageOf } from '@varlo/protocol/messageOf'
import { isDiskFull } from '@varlo/room-host/RoomError'

/** A start that fails ends with one sentence that says what to do. `show` is for who sees no terminal. */
export function reportFailure(error: unknown, show?: (sentence: string) => void): void {
  // The window and the room start side by side, and one cause can fail both.
  if (process.exitCode) return
  process.exitCode = 1
  const sentence = isDiskFull(error) ? 'The disk is full: free some space, then start again.' : messageOf(error)
  console.error(sentence)
  show?.(sentence)
}
