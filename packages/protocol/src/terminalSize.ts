export const MIN_COLS = 20
export const MAX_COLS = 500
export const MIN_ROWS = 5
export const MAX_ROWS = 200

export type TerminalSize = { cols: number; rows: number }

/** What a program is given until a driver sets another. */
export const FIRST_TERMINAL_SIZE: TerminalSize = { cols: 120, rows: 30 }

/** Room and bridge both keep a size within these bounds. A size that is no number gives nothing. */
export function clampTerminalSize({ cols, rows }: TerminalSize): TerminalSize | undefined {
  if (!Number.isFinite(cols) || !Number.isFinite(rows)) return undefined
  return { cols: roundInto(cols, MIN_COLS, MAX_COLS), rows: roundInto(rows, MIN_ROWS, MAX_ROWS) }
}

export function isSameSize(one: TerminalSize | undefined, other: TerminalSize | undefined): boolean {
  return one?.cols === other?.cols && one?.rows === other?.rows
}

function roundInto(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, Math.round(value)))
}
