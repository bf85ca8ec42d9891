import { type Decoration, decorate } from './decorate'
import { type MentionNames, markMentions } from './markMentions'
import { type Piece, pieces } from './pieces'
import { renderMarkdown } from './renderMarkdown'
import { element } from './textNodes'

const TURN_MS = 8
const MAX_REMEMBERED = 1000
const MAX_REMEMBERED_LENGTH = 2000

// Going back to a channel draws the same messages again. Copying one costs a fraction of rendering it.
const remembered = new Map<string, DocumentFragment>()

export interface Marks extends Decoration {
  mentions?: MentionNames
}

/** Draws at once what one short turn allows, and the rest of a long text in later turns. Returns its end. */
export function drawMarkdown(box: HTMLElement, source: string, marks: Marks): () => void {
  const rest = pieces(source)
  let timer: ReturnType<typeof setTimeout> | undefined

  function drawSome() {
    const stopAt = performance.now() + TURN_MS
    for (let next = rest.next(); !next.done; next = rest.next()) {
      drawPiece(box, next.value, marks)
      if (next.value.isLast || performance.now() < stopAt) continue
      timer = setTimeout(drawSome)
      return
    }
  }

  box.replaceChildren()
  drawSome()
  return () => clearTimeout(timer)
}

function drawPiece(box: HTMLElement, piece: Piece, marks: Marks): void {
  const fragment = rendered(piece.source)
  if (marks.mentions) markMentions(fragment, marks.mentions)
  if (piece.continuesCode) continueCode(box, fragment)
  decorate(fragment, { ...marks, editedAt: piece.isLast ? marks.editedAt : undefined })
  if (!box.hasChildNodes()) box.append(fragment)
  else if (fragment.childElementCount > 0) box.append(laidOutOnSight('div', fragment))
}

function rendered(source: string): DocumentFragment {
  const fragment = remembered.get(source) ?? renderMarkdown(source)
  if (source.length > MAX_REMEMBERED_LENGTH) return fragment
  if (remembered.size >= MAX_REMEMBERED) remembered.clear()
  remembered.set(source, fragment)
  return document.importNode(fragment, true)
}

/** The code goes on in the block where it began, so that Copy takes all of it. */
function continueCode(box: HTMLElement, fragment: DocumentFragment): void {
  const begun = [...box.querySelectorAll('pre')].at(-1)
  const more = fragment.querySelector('pre')
  if (!begun || !more) return
  begun.append(laidOutOnSight('span', ...more.childNodes))
  more.remove()
}

function laidOutOnSight(tag: string, ...nodes: Node[]): HTMLElement {
  const piece = element(tag, '', { class: 'markdown-piece' })
  piece.append(...nodes)
  return piece
}
