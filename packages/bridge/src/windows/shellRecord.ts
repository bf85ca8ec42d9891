/** A terminal's shell, and the times between which it was started: its number alone may soon be another program's. */
export interface ShellRecord {
  pid: number
  spawnStarted: number
  spawnEnded: number
}

/** A shell with the console host that is known to be its own. `created` is a FILETIME, too large for a number. */
export interface TerminalEntry extends ShellRecord {
  conhost: { pid: number; created: string }
}

/** Windows takes a process's creation time from a coarser clock than ours. */
export const SPAWN_MARGIN_MS = 100

export function terminalKey({ pid, spawnStarted }: ShellRecord): string {
  return `${pid}:${spawnStarted}`
}

export function sameTerminal(one: ShellRecord, other: ShellRecord): boolean {
  return terminalKey(one) === terminalKey(other)
}
