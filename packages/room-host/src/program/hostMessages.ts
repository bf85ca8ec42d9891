import type { LocalRoom } from '../local/dataFolder'
import type { RoomErrorCode } from '../RoomError'

export const BEAT_MS = 250
/** The host's descriptor of the file in which it notes the call that never ended. */
export const NOTE_DESCRIPTOR = 4
export const NOTE_BYTES = 160
export const DATABASE_FILE = 'room.sqlite'

/** What the supervisor hands the host, as its one argument. */
export interface HostOptions {
  dataFolder: string
  /** 0 asks for a free one. */
  port?: number
  functionsFile?: string
  /** Calls that never ended in two earlier hosts. */
  endlessCalls?: string[]
}

export type HostMessage = { type: 'ready'; room: LocalRoom } | { type: 'failed'; code: RoomErrorCode; message: string }
