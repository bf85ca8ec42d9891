/** What the host's main thread shows the one that watches it. */
export interface WatchedMemory {
  counts: Int32Array<SharedArrayBuffer>
  /** The running call, as text. */
  note: Uint8Array<SharedArrayBuffer>
}

// Places in `counts`: the running call's number, and how often the event loop has turned. At 0 nothing is watched.
export const CALL = 0
export const TURNS = 1
