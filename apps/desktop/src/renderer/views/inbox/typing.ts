/** Letters that follow one another within this time may be one word. */
export const WORD_MS = 700

/** What some row or other takes, whether or not the marked one does. */
export const ROW_LETTERS = 'ashz'
const STEPS = 'jk'

export interface Typing {
  /** Whoever last used an arrow, Tab, a click, J or K at the rows is there. Anyone else writes. */
  isAtRows: boolean
  /** What was typed at the rows just now. It may still turn out to begin a word. */
  word: string
  typedAt: number
  /** A dead key was pressed, such as an accent's. The next sign is written with it, whatever that would do alone. */
  isAccented?: boolean
}

export const WRITING: Typing = { isAtRows: false, word: '', typedAt: 0 }
export const AT_ROWS: Typing = { ...WRITING, isAtRows: true }

interface Reading {
  /** A `key` acts on the rows, a `word` goes into the message box with `before`, and `nothing` does neither. */
  meaning: 'key' | 'word' | 'nothing'
  before: string
  typing: Typing
}

/** Of a letter, any other sign, a dead key, or Enter. `fitting` are the letters that the marked row takes. */
export function readKey(key: string, now: number, last: Typing, fitting: string): Reading {
  const typing = typingAt(now, last)
  // The browser would forget the accent if the focus moved to the message box now.
  if (key === 'Dead') {
    return { meaning: 'nothing', before: typing.word, typing: { ...typing, typedAt: now, isAccented: true } }
  }
  const meaning = meaningOf(key.toLowerCase(), typing, fitting)
  if (meaning === 'word') return { meaning, before: typing.word, typing: WRITING }
  return { meaning, before: typing.word, typing: key === 'Enter' ? typing : withSign(key, now, typing) }
}

/** After a pause no word goes on, and whoever came by J or K is at the rows. */
export function typingAt(now: number, last: Typing): Typing {
  if (now - last.typedAt < WORD_MS) return last
  return last.isAtRows || last.word !== '' ? AT_ROWS : WRITING
}

export function withSign(sign: string, now: number, { isAtRows, word }: Typing): Typing {
  // A space begins no word: it presses what has the focus, or scrolls.
  return sign === ' ' && word === '' ? { isAtRows, word, typedAt: 0 } : { isAtRows, word: word + sign, typedAt: now }
}

function meaningOf(key: string, { isAtRows, word, isAccented }: Typing, fitting: string): Reading['meaning'] {
  if (isAccented && key !== 'enter') return 'word'
  if (key === ' ' && word === '') return 'nothing'
  // "Ja" is a word, too: so soon after the J, its A has allowed nothing.
  if (key === 'enter') return !isAtRows && /a/i.test(word) ? 'word' : 'key'
  const hasCome = isAtRows || word !== ''
  if (STEPS.includes(key) || (hasCome && fitting.includes(key))) return 'key'
  return isAtRows && ROW_LETTERS.includes(key) ? 'nothing' : 'word'
}
