import type { Environment } from '../platform'

export type SpawnOptions = { name: string; cols: number; rows: number; cwd: string; env: Environment }
/** `wasClosed`: someone closed the Vud tab that it ran in, which is a stop rather than a failure. */
export type ProcessExit = { exitCode: number; signal?: number; wasClosed?: boolean }

export interface TerminalHost {
  /** Throws when the program can't be started. */
  spawn(file: string, args: string[] | string, options: SpawnOptions): TerminalProcess
  /** False while a kill is under way: on Windows a start in the middle of one can crash the bridge. */
  readonly isIdle?: boolean
  whenIdle?(): Promise<void>
}

export interface TerminalProcess {
  /** Windows has neither of these two. */
  pid?: number
  ptsName?: string
  write(data: string): void
  resize(cols: number, rows: number): void
  /** Every piece of output comes before the exit. */
  onData(listener: (data: string) => void): void
  onExit(listener: (exit: ProcessExit) => void): void
  /** Stops reading, so that the program blocks when it prints. What it printed before its exit still arrives. */
  pause(): void
  resume(): void
  /** Where a kill takes time, this gives a promise of its end, which never fails. */
  kill(signal?: NodeJS.Signals): unknown
  /** The process groups that a hang-up should end. Windows has none: its kill ends the whole tree. */
  groups?(): number[]
  /** Takes the place of SIGKILL where there are no signals. */
  killNow?(): unknown
}
