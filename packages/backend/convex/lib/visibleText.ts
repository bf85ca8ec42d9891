import type { MarkedToken, Token } from 'marked'
import { decodeEntities } from './entities'
import { markdownTokens } from './markdownTokens'

export const BLOCK_SEPARATOR = ' '

/** The text that Markdown shows once it is drawn. The rich editor's own text must read the same. */
export function visibleText(markdown: string): string {
  const tokens = markdownTokens(markdown)
  return tokens ? blocksText(tokens) : markdown
}

/** In a heading or a table cell Markdown has no other. */
export function isLineBreak(html: string): boolean {
  return /^<br ?\/?>$/i.test(html)
}

function blocksText(tokens: Token[]): string {
  return tokens.map(tokenText).filter(Boolean).join(BLOCK_SEPARATOR)
}

function inlineText(tokens: Token[]): string {
  return tokens.map(tokenText).join('')
}

function tokenText(anyToken: Token): string {
  const token = anyToken as MarkedToken
  switch (token.type) {
    case 'br':
      return '\n'
    case 'image':
      return ''
    case 'code':
    case 'codespan':
    case 'escape':
      return token.text
    case 'html':
      if (isLineBreak(token.raw)) return '\n'
      return decodeEntities(token.text.replace(/<[^<>]*>/g, ''))
    case 'text':
      return token.tokens ? inlineText(token.tokens) : decodeEntities(token.text)
    case 'list':
      return blocksText(token.items)
    case 'list_item':
    case 'blockquote':
      return blocksText(token.tokens)
    case 'table':
      return [token.header, ...token.rows]
        .flat()
        .map((cell) => inlineText(cell.tokens))
        .join(BLOCK_SEPARATOR)
    default:
      return 'tokens' in token ? inlineText(token.tokens) : ''
  }
}
