import { comparable } from '@varlo/backend/lib/comparable'
import { decodeEntities } from '@varlo/backend/lib/entities'
import { markdownTokens } from '@varlo/backend/lib/markdownTokens'
import { isLineBreak } from '@varlo/backend/lib/visibleText'
import type { MarkedToken, Token, Tokens } from 'marked'

/** A mark, a piece of text, or the edge of a paragraph, which text never joins across. */
type Piece = string | { text: string } | typeof EDGE

const EDGE = null

/**
 * Whether the edited text has every element and word of the first, however it spells them. Tests hold the editor's reader
 * and writer to it.
 */
export function keepsMarkdown(first: string, edited: string): boolean {
  const [firstTokens, editedTokens] = [markdownTokens(first), markdownTokens(edited)]
  if (!firstTokens || !editedTokens) return false
  const [before, after] = withoutEqualBlocks(blocksIn(firstTokens), blocksIn(editedTokens)).map(structure)
  return before?.length === after?.length && before?.every((entry, index) => entry === after?.[index]) === true
}

/** Without blank lines. */
function blocksIn(tokens: Token[]): Token[] {
  return tokens.filter(({ type }) => type !== 'space')
}

/** A long text mostly spells its blocks as the editor does, and those need no closer look. */
function withoutEqualBlocks(before: Token[], after: Token[]): [Token[], Token[]] {
  if (before.length !== after.length) return [before, after]
  const isRespelt = (_block: Token, index: number) => before[index]?.raw.trimEnd() !== after[index]?.raw.trimEnd()
  return [before.filter(isRespelt), after.filter(isRespelt)]
}

/** The elements and words as one flat list. */
function structure(tokens: Token[]): string[] {
  const entries: string[] = []
  let text = ''
  for (const piece of [...piecesOf(tokens), EDGE]) {
    if (piece !== EDGE && typeof piece === 'object') {
      text += piece.text
      continue
    }
    if (text.trim() !== '') entries.push(`t:${comparable(text)}`)
    if (piece !== EDGE) entries.push(piece)
    text = ''
  }
  return entries
}

function piecesOf(tokens: Token[]): Piece[] {
  return tokens.flatMap((token) => piecesOfToken(token as MarkedToken))
}

function piecesOfToken(token: MarkedToken): Piece[] {
  if (isMark(token)) return piecesOfMarks(token)
  const inner = 'tokens' in token && token.tokens ? piecesOf(token.tokens) : undefined
  const around = (mark: string, pieces = inner ?? []) => [mark, ...pieces, `/${token.type}`]
  switch (token.type) {
    case 'space':
    case 'checkbox':
      return []
    case 'html':
      if (isLineBreak(token.raw)) return ['br', '/br']
      return [`html:${token.raw.trim()}`]
    case 'escape':
      return [{ text: token.text }]
    case 'text':
      // An entity that isn't known here must not pass for the same letters with their "&" escaped.
      return inner ?? [{ text: decodeEntities(token.text, (entity) => `\0${entity}`) }]
    case 'paragraph':
      return [EDGE, ...(inner ?? []), EDGE]
    case 'heading':
      return around(`h${token.depth}`)
    case 'list':
      return around(token.ordered ? 'ol' : 'ul', piecesOf(token.items))
    case 'list_item':
      return around(token.task ? `task:${token.checked === true}` : 'li')
    case 'code':
      return around(`code:${token.lang ?? ''}`, [{ text: token.text }])
    case 'codespan':
      return around('codespan', [{ text: token.text }])
    case 'image':
      return [`img:${token.href}:${token.title ?? ''}:${token.text}`]
    case 'table':
      return around(
        'table',
        [token.header, ...token.rows].flatMap((row) => [
          'tr',
          ...row.flatMap((cell) => ['td', ...piecesOf(cell.tokens)]),
        ]),
      )
    default:
      return around(token.type)
  }
}

type Mark = Tokens.Strong | Tokens.Em | Tokens.Del | Tokens.Link

function isMark(token: MarkedToken): token is Mark {
  return ['strong', 'em', 'del', 'link'].includes(token.type)
}

/** Whether a bold link is a link in bold or bold words in a link is all the same. */
function piecesOfMarks(outermost: Mark): Piece[] {
  const marks: string[] = []
  let innermost = outermost
  for (let next: MarkedToken | undefined = outermost; next && isMark(next); ) {
    innermost = next
    marks.push(next.type === 'link' ? `link:${next.href}:${next.title ?? ''}` : next.type)
    next = next.tokens.length === 1 ? (next.tokens[0] as MarkedToken) : undefined
  }
  marks.sort()
  return [...marks, ...piecesOf(innermost.tokens), ...marks.map((mark) => `/${mark}`)]
}
