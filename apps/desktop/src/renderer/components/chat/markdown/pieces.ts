import { asksForAddress } from './toHtml'

const PIECE_LENGTH = 6000
const PIECE_LINES = 120
const MAX_REPEATED_LENGTH = 2000
const FENCE = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})(.*)/
const TABLE_RULE = /^(?=.*\|)(?=.*-)[ \t|:-]+\n$/
const LINK_DEFINITION = /^ {0,3}\[[^\]\n]{1,200}\]:[ \t]*\S+(?:[ \t]+"[^"\n]*")?[ \t]*$/gm

export interface Piece {
  source: string
  /** It starts inside a code block of the piece before. */
  continuesCode: boolean
  /** It ends in the middle of a line of code. */
  cutsCodeLine?: boolean
  isLast: boolean
}

/** What is open at the start of a line, as the lines that would open it again. */
interface Open {
  fence?: { marks: string; line: string }
  tableHead?: string
}

/**
 * A long text in pieces that each render in a few milliseconds. It is cut between blocks where it can be; a code
 * block or table that is longer than a piece is opened again in the next.
 */
export function* pieces(source: string): Generator<Piece> {
  if (fitsOnePiece(source)) return yield { source, continuesCode: false, isLast: true }
  const definitions = linkDefinitions(source)
  let open: Open = {}
  for (let start = 0; start < source.length; ) {
    const cut = findCut(source, start, open)
    const opening = open.fence?.line ?? open.tableHead ?? ''
    const cutsCodeLine = cut.open.fence && source[cut.at - 1] !== '\n'
    const closing = `${cutsCodeLine ? '\n' : ''}${cut.open.fence?.marks ?? ''}`
    yield {
      source: `${definitions}\n\n${opening}${source.slice(start, cut.at)}${closing}`,
      continuesCode: open.fence !== undefined,
      cutsCodeLine,
      isLast: cut.at === source.length,
    }
    start = cut.at
    open = cut.open
  }
}

function fitsOnePiece(text: string): boolean {
  return text.length <= PIECE_LENGTH && text.split('\n').length <= PIECE_LINES
}

function linkDefinitions(source: string): string {
  if (!asksForAddress(source)) return ''
  const all = source.match(LINK_DEFINITION)?.join('\n') ?? ''
  const some = all.length > MAX_REPEATED_LENGTH ? all.slice(0, all.lastIndexOf('\n', MAX_REPEATED_LENGTH) + 1) : all
  // Below a hidden note they are addresses also where a piece has no link.
  return `[//]: #\n${some}`
}

function findCut(source: string, start: number, openAtStart: Open): { at: number; open: Open } {
  if (fitsOnePiece(source.slice(start))) return { at: source.length, open: {} }
  const stretch = source.slice(start, start + PIECE_LENGTH)
  const lines = stretch.slice(0, stretch.lastIndexOf('\n') + 1).match(/[^\n]*\n/g)
  if (!lines) return { at: start + cutInsideLine(stretch), open: openAtStart }

  let at = start
  let open = openAtStart
  let betweenBlocks: number | undefined
  for (const [index, line] of lines.slice(0, PIECE_LINES).entries()) {
    open = openAfter(line, lines[index - 1], open)
    at += line.length
    if (!open.fence && line.trim() === '' && /\S/.test(source.charAt(at))) betweenBlocks = at
  }
  return betweenBlocks ? { at: betweenBlocks, open: {} } : { at, open }
}

function cutInsideLine(stretch: string): number {
  const afterSpace = stretch.lastIndexOf(' ') + 1
  if (afterSpace > stretch.length / 2) return afterSpace
  // Not between the halves of one character.
  return /[\uD800-\uDBFF]$/.test(stretch) ? stretch.length - 1 : stretch.length
}

function openAfter(line: string, previous: string | undefined, open: Open): Open {
  const [, marks, rest = ''] = FENCE.exec(line) ?? []
  if (open.fence) return marks?.startsWith(open.fence.marks) && rest.trim() === '' ? {} : open
  if (line.trim() === '' || line.length > MAX_REPEATED_LENGTH) return {}
  if (marks) return { fence: { marks, line } }
  return previous && !open.tableHead && TABLE_RULE.test(line) ? { tableHead: previous + line } : open
}
