// What the window's terminal screen answers by itself when a program asks. Anything else counts as typing.

const REPLY_LENGTH_MAX = 32
const REPLIES_MAX = 8
/**
 * Eight replies of at most 32 characters each.
 */
const REPLIES_LENGTH_MAX = 256

const CSI = '\x1b\\['
const ST = '\x1b\\\\'
/**
 * 1 to 999 without a leading zero, so a position of 0 or 1000 is no reply.
 */
const CELLS = '[1-9]\\d{0,2}'
const NUMBER = '[1-9]\\d{0,4}'
/**
 * 0 to 255, longest forms first; `007` and `256` don't fit.
 */
const PALETTE_INDEX = '(?:25[0-5]|2[0-4]\\d|1\\d\\d|[1-9]?\\d)'
const SHADE = '[0-9a-f]{4}'

const SHAPES = {
  focus: `${CSI}[IO]`,
  primaryAttributes: `${CSI}\\?1;2c`,
  secondaryAttributes: `${CSI}>0;276;0c`,
  deviceStatus: `${CSI}0n`,
  cursorPosition: `${CSI}\\??${CELLS};${CELLS}R`,
  mode: `${CSI}\\??${NUMBER};[0-4]\\$y`,
  sizeInCells: `${CSI}8;${CELLS};${CELLS}t`,
  sizeInPixels: `${CSI}[46];${NUMBER};${NUMBER}t`,
  colour: `\x1b\\](?:1[012]|4;${PALETTE_INDEX});rgb:${SHADE}/${SHADE}/${SHADE}${ST}`,
  statusString: `\x1bP(?:1\\$r(?:[01]"q|61;1"p|${CELLS};${CELLS}r|0m|[0-6] q)|0\\$r)${ST}`,
}
/**
 * The group keeps the alternatives together, so that the anchors and the repeat count below apply
 * to the whole reply and not to the first or last shape.
 */
const REPLY = `(?:${Object.values(SHAPES).join('|')})`
const ONE_REPLY = new RegExp(`^${REPLY}$`)
const SOME_REPLIES = new RegExp(`^${REPLY}{1,${REPLIES_MAX}}$`)
/**
 * For `replace` only: with the `g` flag, `test` would remember its position between calls.
 */
const EVERY_REPLY = new RegExp(REPLY, 'g')

export function isTerminalReply(data: string): boolean {
  return data.length <= REPLY_LENGTH_MAX && ONE_REPLY.test(data)
}

export function isTerminalReplies(data = ''): boolean {
  return data.length <= REPLIES_LENGTH_MAX && SOME_REPLIES.test(data)
}

/** For input that was recorded before replies were marked apart. */
export function withoutTerminalReplies(data: string): string {
  return data.replace(EVERY_REPLY, '')
}
