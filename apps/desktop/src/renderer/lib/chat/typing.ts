import { nameList } from './nameList'

export const TYPING_SHOWN_MS = 6000
const STALE_MS = 8000
const MAX_NAMED = 3

interface Typist {
  name: string
  kind: 'person' | 'agent'
}

export interface TypingRow {
  member: Typist & { memberId: string }
  at: number
  replyTo?: string | null
  working?: boolean
}

/** Each member's last keystroke, and when it arrived by this computer's clock, which may differ from the room's. */
export type SeenKeystrokes = Map<string, { at: number; arrivedAt: number }>

export function noteArrivals(seen: SeenKeystrokes, rows: readonly TypingRow[], now: number): void {
  for (const { member, at } of rows) {
    if (seen.get(member.memberId)?.at === at) continue
    seen.set(member.memberId, { at, arrivedAt: now - at > STALE_MS ? Number.NEGATIVE_INFINITY : now })
  }
}

/** Who shows now, and when that changes if the room says nothing more. */
export function typingState(
  seen: SeenKeystrokes,
  rows: readonly TypingRow[],
  replyTo: string | undefined,
  now: number,
): { typists: Typist[]; changesAt?: number } {
  const shown = rows
    .filter((row) => (row.replyTo ?? undefined) === replyTo)
    .map((row) => ({ member: row.member, until: shownUntil(seen, row) }))
    .filter(({ until }) => until > now)
  const soonest = Math.min(...shown.map(({ until }) => until))
  return { typists: shown.map(({ member }) => member), changesAt: Number.isFinite(soonest) ? soonest : undefined }
}

export function typingText(typists: readonly Typist[]): string {
  const [first] = typists
  if (!first) return ''
  if (typists.length === 1) return `${first.name} is ${first.kind === 'agent' ? 'writing' : 'typing'}`
  return `${typists.length > MAX_NAMED ? 'Several people' : nameList(typists.map(({ name }) => name))} are typing`
}

function shownUntil(seen: SeenKeystrokes, { member, at, working }: TypingRow): number {
  if (working) return Number.POSITIVE_INFINITY
  const keystroke = seen.get(member.memberId)
  return keystroke?.at === at ? keystroke.arrivedAt + TYPING_SHOWN_MS : Number.NEGATIVE_INFINITY
}
