export type TerminalSize = { cols: number; rows: number }

/** Room and bridge both keep a size within these bounds. A size that is no number gives nothing. */
export function clampTerminalSize({ cols, rows }: TerminalSize): TerminalSize | undefined {
  if (!Number.isFinite(cols) || !Number.isFinite(rows)) return undefined
  return { cols: roundInto(cols, 20, 500), rows: roundInto(rows, 5, 200) }
}

function roundInto(value: number, least: number, most: number): number {
  return Math.min(most, Math.max(least, Math.round(value)))
}
