/*
 * Pins down which input counts as a terminal's own reply and which as typing, mostly with
 * sequences one step outside an accepted shape.
 */
import { expect, it } from 'vitest'
import { isTerminalReplies, isTerminalReply, withoutTerminalReplies } from './terminalReplies'

it.each([
  '\x1b[O',
  '\x1b[?1;2c',
  '\x1b[>0;276;0c',
  '\x1b[0n',
  '\x1b[?999;1R',
  '\x1b[?2004;2$y',
  '\x1b[8;30;120t',
  '\x1b[6;17;9t',
  '\x1b]4;255;rgb:ffff/00aa/1234\x1b\\',
  '\x1bP1$r2 q\x1b\\',
  '\x1bP0$r\x1b\\',
])('%j is a reply', (data) => {
  expect([isTerminalReply(data), isTerminalReplies(data)]).toEqual([true, true])
})

// Nine replies are one too many, 1000 has a digit too many for a position, 256 is past the
// palette, and `007` has leading zeros. Colours need lower-case digits and the two-character
// terminator.
it.each([
  '',
  '\x1b[I\n',
  'x\x1b[I',
  '\x1b[I'.repeat(9),
  '\x1b[0;5R',
  '\x1b[1000;1R',
  '\x1b[?1;5$y',
  '\x1b]11;rgb:FFFF/0000/0000\x1b\\',
  '\x1b]11;rgb:ffff/0000/0000\x07',
  '\x1b]4;256;rgb:ffff/0000/0000\x1b\\',
  '\x1b]4;007;rgb:ffff/0000/0000\x1b\\',
  '\x1bP1$r7 q\x1b\\',
])('%j is typing', (data) => {
  expect(isTerminalReplies(data)).toBe(false)
})

it('takes up to eight replies together, and leaves what was typed among them', () => {
  expect([isTerminalReply('\x1b[I\x1b[O'), isTerminalReplies('\x1b[I\x1b[O'.repeat(4))]).toEqual([false, true])
  expect(withoutTerminalReplies('\x1b[O\x1b[?1;2c\r\x1b[I')).toBe('\r')
})
