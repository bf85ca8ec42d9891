// Terminal output is read in units: a character, a surrogate pair, CR LF or one escape sequence.

export const UNFINISHED = -1
/** An escape sequence that is still unfinished after this many characters is given up. */
export const MAX_PENDING = 4096

const CSI_BODY = /[0-?]*[ -/]*/y
const OSC_TERMINATOR = /\x07|\x1b\\/g

/** The index past the unit that starts at `start`. `lastTerminator` saves searching where there is none to find. */
export function unitEnd(text: string, start: number, lastTerminator = text.length): number {
  const code = text.charCodeAt(start)
  if (code === 0x1b) {
    const end = escapeEnd(text, start, lastTerminator)
    return end === UNFINISHED && text.length - start > MAX_PENDING ? start + 1 : end
  }
  const isHighSurrogate = code >= 0xd800 && code <= 0xdbff
  if (!isHighSurrogate && code !== 0x0d) return start + 1
  if (start + 1 === text.length) return UNFINISHED
  return isHighSurrogate || text[start + 1] === '\n' ? start + 2 : start + 1
}

export function escapeEnd(text: string, start: number, lastTerminator = text.length): number {
  const kind = text[start + 1]
  if (kind === undefined) return UNFINISHED
  if (kind === '[') return csiEnd(text, start + 2)
  if (kind === ']') return lastTerminator < start + 2 ? UNFINISHED : oscEnd(text, start + 2)
  const end = start + ('()*+'.includes(kind) ? 3 : 2)
  return end > text.length ? UNFINISHED : end
}

export function lastOscTerminator(text: string): number {
  return Math.max(text.lastIndexOf('\x07'), text.lastIndexOf('\x1b\\'))
}

function csiEnd(text: string, from: number): number {
  CSI_BODY.lastIndex = from
  CSI_BODY.test(text)
  const finalAt = CSI_BODY.lastIndex
  if (finalAt === text.length) return UNFINISHED
  const final = text.charCodeAt(finalAt)
  return final >= 0x40 && final <= 0x7e ? finalAt + 1 : finalAt
}

function oscEnd(text: string, from: number): number {
  OSC_TERMINATOR.lastIndex = from
  return OSC_TERMINATOR.test(text) ? OSC_TERMINATOR.lastIndex : UNFINISHED
}
