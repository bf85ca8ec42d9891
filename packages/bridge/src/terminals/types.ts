import type { Environment } from '../platform'

export type SpawnOptions = { name: string; cols: number; rows: number; cwd: string; env: Environment }
export type ProcessExit = { exitCode: number; signal?: number }

export interface TerminalHost {
  /** Throws when the program can't be started. */
  spawn(file: string, args: string[] | string, options: SpawnOptions): TerminalProcess
}

export interface TerminalProcess {
  write(data: string): void
  resize(cols: number, rows: number): void
  /** Every piece of output comes before the exit. */
  onData(listener: (data: string) => void): void
  onExit(listener: (exit: ProcessExit) => void): void
  /** Stops reading, so that the program blocks when it prints. What it printed before its exit still arrives. */
  pause(): void
  resume(): void
  kill(signal?: NodeJS.Signals): void
}
