import { type Decoration, decorate } from './decorate'
import { type MentionNames, markMentions } from './markMentions'
import { type Piece, pieces } from './pieces'
import { renderMarkdown } from './renderMarkdown'
import { element } from './textNodes'

const TURN_MS = 5
const LINE_LENGTH = 120
const LINE_HEIGHT = 18
const ENDLESS_WORD = /\S{500}/
const MAX_REMEMBERED = 1000
const MAX_REMEMBERED_LENGTH = 2000

// Going back to a channel draws the same messages again. Copying one costs a fraction of rendering it.
const remembered = new Map<string, DocumentFragment>()

type Place = (nodes: Node[], piece: Piece) => Node[]

export interface Marks extends Decoration {
  mentions?: MentionNames
}

/** Draws at once what one short turn allows, and the rest of a long text in later turns. Returns its end. */
export function drawMarkdown(box: HTMLElement, source: string, marks: Marks): () => void {
  const rest = pieces(source)
  let timer: ReturnType<typeof setTimeout> | undefined

  function drawSome(place: Place) {
    const stopAt = performance.now() + TURN_MS
    for (let next = rest.next(); !next.done; next = rest.next()) {
      drawPiece(box, next.value, marks, place)
      if (next.value.isLast || performance.now() < stopAt) continue
      timer = setTimeout(drawSome, 0, laidOutOnSight)
      return
    }
  }

  box.replaceChildren()
  box.toggleAttribute('data-endless-word', ENDLESS_WORD.test(source))
  drawSome((nodes) => nodes)
  return () => clearTimeout(timer)
}

function drawPiece(box: HTMLElement, piece: Piece, marks: Marks, place: Place): void {
  const fragment = rendered(piece.source)
  if (marks.mentions) markMentions(fragment, marks.mentions)
  if (piece.continuesCode) continueCode(box, fragment, piece, place)
  decorate(fragment, { ...marks, editedAt: piece.isLast ? marks.editedAt : undefined })
  if (fragment.textContent?.trim() || fragment.childElementCount > 0)
    box.append(...place([...fragment.childNodes], piece))
}

function rendered(source: string): DocumentFragment {
  const fragment = remembered.get(source) ?? renderMarkdown(source)
  if (source.length > MAX_REMEMBERED_LENGTH) return fragment
  if (remembered.size >= MAX_REMEMBERED) remembered.clear()
  remembered.set(source, fragment)
  return document.importNode(fragment, true)
}

/** The code goes on in the block where it began, so that Copy takes all of it. */
function continueCode(box: HTMLElement, fragment: DocumentFragment, piece: Piece, place: Place): void {
  const begun = [...box.querySelectorAll('pre')].at(-1)
  const more = fragment.querySelector('pre')
  if (!begun || !more) return
  if (piece.cutsCodeLine) more.textContent = more.textContent?.replace(/\n$/, '') ?? ''
  begun.append(...place([...more.childNodes], piece))
  more.remove()
}

/** Laying out all of a long text would hold the window for seconds. Until then a piece has a guessed height. */
function laidOutOnSight(nodes: Node[], { source }: Piece): Node[] {
  const wrapper = element('div', '', { class: 'markdown-piece' })
  const lines = source.split('\n').length + source.length / LINE_LENGTH
  wrapper.style.containIntrinsicBlockSize = `auto ${Math.round(lines * LINE_HEIGHT)}px`
  wrapper.append(...nodes)
  return [wrapper]
}
