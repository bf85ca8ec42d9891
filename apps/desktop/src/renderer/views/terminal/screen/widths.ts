import { Unicode11Addon } from '@xterm/addon-unicode11'
import type { IUnicodeVersionProvider, Terminal } from '@xterm/xterm'

const FIRST_LATER_EMOJI = 0x1f300
const KNOWN_EMOJI = 0x1f389
const EMOJI = /\p{Emoji_Presentation}/u

/**
 * A character must take as many cells as the shell counts for it, or an edited line shows another command than the one
 * that runs. The emulator's newest table that counts as shells do is Unicode 11; the browser knows the emoji since.
 */
export function takeCurrentWidths(emulator: Terminal): void {
  const register = (table: IUnicodeVersionProvider) =>
    emulator.unicode.register({
      version: 'current',
      wcwidth: (codePoint) => table.wcwidth(known(codePoint)),
      charProperties: (codePoint, before) => table.charProperties(known(codePoint), before),
    })
  // The add-on gives its table out in no other way.
  new Unicode11Addon().activate({ unicode: { register } } as Terminal)
  emulator.unicode.activeVersion = 'current'
}

function known(codePoint: number): number {
  const mayBeEmoji = codePoint >= FIRST_LATER_EMOJI && codePoint < 0x20000
  return mayBeEmoji && EMOJI.test(String.fromCodePoint(codePoint)) ? KNOWN_EMOJI : codePoint
}
