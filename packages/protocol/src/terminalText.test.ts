/*
 * Compares raw terminal output with the text it should leave, and checks that the cutting of the
 * input into pieces makes no difference. Further cases cover resuming a read, the bounds on line
 * and sequence length, and speed.
 */
import { expect, it } from 'vitest'
import { TerminalText } from './terminalText'

function converted(...pieces: string[]): TerminalText {
  const converter = new TerminalText()
  for (const piece of pieces) converter.push(piece)
  return converter
}

// In the last case the cursor steps back from column 4 to 1, X and Y overwrite a pair and the b,
// and the erase removes the second pair.
it.each([
  ['ab\r\ncd', 'ab\ncd'],
  ['abc\rX', 'Xbc'],
  ['ab\b\b\bX', 'Xb'],
  ['hello\x1b[2Khi', '     hi'],
  ['\x1b[31mred\x1b[0m plain', 'red plain'],
  ['\x1b]0;title\x07te\x1b]0;a\x1bb\x1b\\xt', 'text'],
  ['one  \ntwo  ', 'one\ntwo'],
  ['a\tb\x07\x7f!', 'a\tb!'],
  ['abcdef\r\x1b[2C\x1b[K', ''],
  ['abcdef\b\b\x1b[K\x1b[?2K!', 'abcd!'],
  ['abcdef\b\b\b\x1b[1K', '    ef'],
  ['\x1b(Bok', 'ok'],
  ['\x1b[1;2\nz', '\nz'],
  ['\x1bPq#payload\x1b\\after', 'q#payloadafter'],
  ['a😀b😀\b\b\bXY\x1b[K', 'aXY'],
])('reads %j as %j, whole or a character at a time', (raw, text) => {
  expect(converted(raw).text()).toBe(text)
  // `split('')` cuts surrogate pairs too, so the halves arrive separately.
  expect(converted(...raw.split('')).text()).toBe(text)
})

it('says what it holds back, so that a later read can go on there', () => {
  const converter = converted('😀 ', '\x1b[')
  expect(converter.text({ partial: true })).toBe('😀 ')
  expect(converter).toMatchObject({ consumed: 5, pendingLength: 2, length: 2 })
})

it('bounds an unfinished sequence and a line', () => {
  expect(converted(`\x1b]0;${'x'.repeat(5000)}`).text()).toBe(`]0;${'x'.repeat(5000)}`)
  expect(converted(`${'x'.repeat(50_005)}😀\n`).text()).toBe(`${'x'.repeat(50_000)}\n`)
})

it('does not search anew for the end of each of a million unfinished titles', () => {
  expect(converted('\x1b]\n'.repeat(1_000_000)).pendingLength).toBeLessThanOrEqual(4096)
})
