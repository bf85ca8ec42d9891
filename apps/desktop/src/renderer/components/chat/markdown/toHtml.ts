import { Marked, type TokenizerObject, type Tokens } from 'marked'

// A few characters of these make thousands of elements: quotes or lists 30 deep, and tables of 60 columns.
const DEEP_NESTING = /^[ \t]*(?:(?:>|[-*+][ \t]|\d{1,9}[.)][ \t])[ \t]*){30}/
const WIDE_TABLE = /^.*\n[ \t:-]*(?:\|[ \t:]*-+[ \t:]*){60}/
// Each "*" or "_" may search the rest of its paragraph for its partner. In characters, for one text.
const EMPHASIS_SEARCH_BUDGET = 500_000

let searchedLength = 0

// The parser reads `false` as "go on as usual", and nothing as "this is plain text".
const limits: TokenizerObject = {
  blockquote: (rest) => (DEEP_NESTING.test(rest) ? undefined : false),
  list: (rest) => (DEEP_NESTING.test(rest) ? undefined : false),
  table: (rest) => (WIDE_TABLE.test(rest) ? undefined : false),
  emStrong(rest) {
    if (rest[0] === '*' || rest[0] === '_') searchedLength += rest.length
    return searchedLength > EMPHASIS_SEARCH_BUDGET ? undefined : false
  },
}

const parser = new Marked({ gfm: true, breaks: true, tokenizer: limits, renderer: { code: codeBlock } })

/** Not yet safe to show. Marks that would cost too much stay as they were written. */
export function toHtml(markdown: string): string {
  searchedLength = 0
  return parser.parse(markdown, { async: false })
}

export function escaped(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')
}

function codeBlock({ lang, text }: Tokens.Code): string {
  const code = escaped(text)
  const shown = lang === 'diff' ? code.replace(/^\+.*/gm, '<ins>$&</ins>').replace(/^-.*/gm, '<del>$&</del>') : code
  return `<pre><code>${shown}${/[^\n]$/.test(text) ? '\n' : ''}</code></pre>`
}
