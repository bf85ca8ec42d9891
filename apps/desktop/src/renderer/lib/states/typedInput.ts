import { withoutTerminalReplies } from '@varlo/protocol/terminalReplies'

const PASTE_MARKS = /\x1b\[20[01]~/g
// The last one is Shift+Enter for an agent.
const LINE_BREAKS = /\r\n?|\n|\x1b\[13;2u/g
const ARROW_KEYS = /\x1b[[O]([A-D])/g
const CTRL_LETTER = /[\x01-\x1a]/g
const OTHER_CONTROL = /[\x00\x1c-\x1f]/g
const ARROWS: Record<string, string> = { A: '↑', B: '↓', C: '→', D: '←' }

export interface InputEntry {
  at: number
  by: { memberId: string }
  data: string
  /** Whose suggestion the driver sent. */
  suggestedBy?: object
  /** `reply` for a screen's own answer to the program. Absent in logs from before replies were marked. */
  kind?: string
}

/** "Who typed what": a terminal's input log, newest first, joined into one entry for each burst. */
export function groupInput<Entry extends InputEntry>(entries: readonly Entry[], gapMs = 4000): Entry[] {
  const bursts: Entry[] = []
  for (const entry of entries.toReversed()) {
    const burst = bursts.at(-1)
    if (burst && continues(burst, entry, gapMs)) Object.assign(burst, { at: entry.at, data: burst.data + entry.data })
    else bursts.push({ ...entry })
  }
  return bursts.reverse()
}

/** Typed data with its keys made visible. Old logs hold the screen's own replies among the typing. */
export function showTyped(data: string, isLegacy = false): string {
  return (isLegacy ? withoutTerminalReplies(data) : data)
    .replace(PASTE_MARKS, '')
    .replace(ARROW_KEYS, (_keys, letter: string) => ARROWS[letter] ?? '')
    .replace(LINE_BREAKS, '↵')
    .replaceAll('\t', '⇥')
    .replaceAll('\x1b', '⎋')
    .replaceAll('\x7f', '⌫')
    .replace(CTRL_LETTER, (byte) => `^${String.fromCharCode(byte.charCodeAt(0) + 64)}`)
    .replace(OTHER_CONTROL, '')
}

export function showReply(data: string): string {
  return data.replaceAll('\x1b', '⎋').replaceAll('\x07', '')
}

function continues(burst: InputEntry, entry: InputEntry, gapMs: number): boolean {
  if (burst.suggestedBy || entry.suggestedBy) return false
  if (burst.kind !== entry.kind || burst.by.memberId !== entry.by.memberId) return false
  return entry.kind === 'reply' || (entry.at - burst.at <= gapMs && !burst.data.endsWith('\r'))
}
