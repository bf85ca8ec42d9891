// The cursors of the room's `/mcp`. Those of any other server are opaque.

export function formatEv1Cursor(position: number): string {
  return `ev1:${position}`
}

export function parseEv1Seq(cursor: string): number | undefined {
  const position = Number(/^ev1:(\d+)$/.exec(cursor)?.[1])
  return Number.isSafeInteger(position) ? position : undefined
}

export function shouldAdvanceEventCursor(current: string | null, candidate: string, mayReplaceOpaque = true): boolean {
  if (current === null) return true
  const [from, to] = [parseEv1Seq(current), parseEv1Seq(candidate)]
  return from !== undefined && to !== undefined ? to > from : mayReplaceOpaque && candidate !== current
}
