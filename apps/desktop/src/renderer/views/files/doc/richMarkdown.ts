import { getSchema, type JSONContent } from '@tiptap/core'
import { MarkdownManager } from '@tiptap/markdown'
import type { Node, Schema } from '@tiptap/pm/model'
import { markdownTokens } from '@varlo/backend/lib/markdownTokens'
import type { Token } from 'marked'
import { blocksIn, keepsMarkdown } from '../sync/structure'
import { DOC_EXTENSIONS } from './docText'

const TEXT_BLOCKS = ['paragraph', 'heading']
const PIECE_LENGTH = 4000
// More blank lines than one are empty paragraphs to the reader.
const BETWEEN_BLOCKS = /[^\n]\n\n$/

let shared: { manager: MarkdownManager; schema: Schema } | undefined
const writtenBlocks = new WeakMap<Node, { after: Node | undefined; markdown: string }>()

export interface RichDoc {
  json: JSONContent
  /** The text's own blocks. */
  sources: Token[]
}

/** The rich editor's document of a text. Nothing when the editor would lose an element or a word of it. */
export function readRich(markdown: string): RichDoc | undefined {
  const tokens = markdownTokens(markdown)
  if (!tokens) return undefined
  const { manager, schema } = readerAndWriter()
  try {
    const content = piecesOf(tokens).flatMap((piece) => asShown(manager.parse(piece)).content ?? [])
    const json = { type: 'doc', content: content.length > 0 ? content : [{ type: 'paragraph' }] }
    const doc = schema.nodeFromJSON(json)
    doc.check()
    return keepsMarkdown(markdown, writeMarkdown(doc), tokens) ? { json, sources: blocksIn(tokens) } : undefined
  } catch {
    return undefined
  }
}

export function richKeeps(markdown: string): boolean {
  return readRich(markdown) !== undefined
}

/** A block that nobody touches keeps its spelling, its line ends too: agents read what changed between two versions. */
export function keepSpelling(doc: Node, sources: Token[]): void {
  const blocks = doc.children.flatMap((block, index) =>
    isEmptyParagraph(block) ? [] : [{ block, after: doc.children[index - 1] }],
  )
  if (blocks.length !== sources.length) return
  for (const [index, { block, after }] of blocks.entries()) {
    const source = sources[index]
    // A fence that was never closed would swallow what is typed after it, and a list before it an indented block.
    if (source && source.type !== 'code' && !source.raw.startsWith(' '))
      writtenBlocks.set(block, { after, markdown: source.raw.trimEnd() })
  }
}

/** It runs at every key, so only the blocks that changed are written again. */
export function writeMarkdown(doc: Node): string {
  const blocks = doc.children.map((block, index) => writeBlock(block, doc.children[index - 1]))
  const markdown = blocks.join('\n\n').trimEnd()
  return markdown && `${markdown}\n`
}

/** At each list the reader looks through all that follows, so a long text would take it many times as long. */
function piecesOf(tokens: Token[]): string[] {
  const pieces = ['']
  for (const [index, { raw }] of tokens.entries()) {
    const piece = pieces.pop() + raw
    const mayEnd = piece.length > PIECE_LENGTH && BETWEEN_BLOCKS.test(piece) && tokens[index + 1]?.type !== 'space'
    pieces.push(piece, ...(mayEnd ? [''] : []))
  }
  return pieces
}

function readerAndWriter() {
  shared ??= { manager: new MarkdownManager({ extensions: DOC_EXTENSIONS }), schema: getSchema(DOC_EXTENSIONS) }
  return shared
}

function isEmptyParagraph(block: Node): boolean {
  return block.type.name === 'paragraph' && block.childCount === 0
}

/** The reader takes an image that stands alone out of its paragraph, and leaves line ends that would show as breaks. */
function asShown(node: JSONContent): JSONContent {
  if (node.type === 'image') return { type: 'paragraph', content: [node] }
  if (!node.content || node.type === 'codeBlock') return node
  const flowing = (inline: JSONContent) =>
    inline.text ? { ...inline, text: inline.text.replace(/\n[ \t]*/g, ' ') } : inline
  return { ...node, content: node.content.map(TEXT_BLOCKS.includes(node.type ?? '') ? flowing : asShown) }
}

/** How a block is spelt may depend on the one before it. */
function writeBlock(block: Node, after: Node | undefined): string {
  const written = writtenBlocks.get(block)
  if (written && (written.after === after || (block.isTextblock && block.childCount > 0))) return written.markdown
  const json = block.toJSON()
  const content = after ? [after.toJSON(), json] : [json]
  const markdown = readerAndWriter().manager.renderNodeToMarkdown(json, { type: 'doc', content }, content.length - 1)
  writtenBlocks.set(block, { after, markdown })
  return markdown
}
