import type { LocalRoom } from '../local/dataFolder'
import type { FolderSwap, SwapOutcome } from '../local/folderSwap'
import type { RoomErrorCode } from '../RoomError'

export const BEAT_MS = 250
/** The host's descriptor of the file in which it notes the call that never ended. */
export const NOTE_DESCRIPTOR = 4
export const NOTE_BYTES = 160

/** What the supervisor hands the host, as its one argument. */
export interface HostOptions {
  dataFolder: string
  /** 0 asks for a free one. */
  port?: number
  functionsFile?: string
  /** Whether an empty folder gets a new room, and a room without one of its keys a new one. */
  mayMake: boolean
  lastSwap?: SwapOutcome
  /** Calls that never ended in two earlier hosts. */
  endlessCalls?: string[]
  /** What the database is marked with: see `databaseFile.ts`. */
  mark: number
  /** It takes the place of a host that has only just ended. */
  isRestart: boolean
  /** The ports of that host, which follow as messages. */
  heldPorts: PortName[]
}

export type PortName = 'client' | 'site' | 'calls'
/** Carries a listening socket between host and supervisor. */
export type PortMessage = { type: 'port'; name: PortName; port: number; heldForMs: number }

export type HostMessage =
  | { type: 'ready'; room: LocalRoom; mark: number | undefined }
  | { type: 'failed'; code: RoomErrorCode; message: string }
  | ({ type: 'swap' } & FolderSwap)
  | PortMessage
