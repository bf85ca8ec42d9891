import type { Editor } from '@tiptap/core'
import { Fragment, type Node } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { changesBetween } from '../sync/changes'
import { readCaret } from './caret'
import { keepSpelling, type RichBlock, type RichDoc, spellBlocks } from './richMarkdown'

// What can be drawn without holding a frame back for long.
const TURN_LENGTH = 12_000

/** The room's text in the editor: a long one comes in turns, and a newer one changes only the blocks that differ. */
export class ShownText {
  private rich: RichDoc | undefined
  private waiting: RichBlock[] = []
  private timer: ReturnType<typeof setTimeout> | undefined

  /** `onWhole` hears of the end of a text that came in turns. */
  constructor(
    private readonly editor: Editor,
    private readonly onWhole: () => void,
  ) {}

  get isWhole(): boolean {
    return this.waiting.length === 0
  }

  show(rich: RichDoc): void {
    this.finish()
    const isFirst = !this.rich
    this.rich = rich
    if (isFirst) {
      this.waiting = [...rich.blocks]
      this.addTurn(0)
    } else {
      this.follow(rich.blocks)
      keepSpelling(this.editor.state.doc, rich)
    }
  }

  /** Before the person changes anything, or their words could land before the end of what is still to come. */
  finish(): void {
    if (this.isWhole) return
    this.add(this.waiting.splice(0), this.editor.state.doc.content.size)
    this.onWhole()
  }

  /** An empty one at the end, to write on. No saved text has it before there are words in it. */
  addLine(): void {
    const { schema, tr } = this.editor.state
    const line = schema.nodes.paragraph?.create()
    if (line) this.dispatch(tr.insert(tr.doc.content.size, line))
  }

  end(): void {
    clearTimeout(this.timer)
  }

  private addTurn(place = this.editor.state.doc.content.size): void {
    const turn: RichBlock[] = []
    for (let length = 0; length < TURN_LENGTH && !this.isWhole; length += turn.at(-1)?.markdown.length ?? 0) {
      turn.push(...this.waiting.splice(0, 1))
    }
    this.add(turn, place)
    if (!this.isWhole) this.timer = setTimeout(() => this.addTurn())
    else if (place > 0) this.onWhole()
  }

  private add(blocks: RichBlock[], place: number): void {
    clearTimeout(this.timer)
    const { tr } = this.editor.state
    this.dispatch(tr.replaceWith(place, tr.doc.content.size, this.nodesOf(blocks)))
    if (this.isWhole && this.rich) keepSpelling(this.editor.state.doc, this.rich)
  }

  private follow(blocks: RichBlock[]): void {
    const { view } = this.editor
    readCaret(view)
    const { doc, selection, tr } = view.state
    const starts = [0]
    for (const node of doc.children) starts.push((starts.at(-1) ?? 0) + node.nodeSize)
    const place = (index: number) => starts[index] ?? 0
    // A line that someone is about to write on is in no saved text yet.
    const isEmptyLine = selection.empty && selection.$head.depth === 1 && selection.$head.parent.childCount === 0
    const caretLine = isEmptyLine && view.hasFocus() ? selection.$head.index(0) : -1

    const changes = changesBetween(
      spellBlocks(doc),
      blocks.map(({ markdown }) => markdown),
    )
    for (const { from, to, newFrom, newTo } of changes.toReversed()) {
      const nodes = this.nodesOf(blocks.slice(newFrom, newTo))
      if (caretLine >= from && caretLine < to) {
        const above = nodes.splice(0, caretLine - from)
        replaceStretch(tr, place(caretLine + 1), place(to), nodes)
        replaceStretch(tr, place(from), place(caretLine), above)
      } else replaceStretch(tr, place(from), place(to), nodes)
    }
    this.dispatch(tr)
  }

  private nodesOf(blocks: RichBlock[]): Node[] {
    return blocks.map(({ json }) => this.editor.schema.nodeFromJSON(json))
  }

  /** It is no edit, and nothing to undo. */
  private dispatch(change: Editor['state']['tr']): void {
    change.setMeta('preventUpdate', true).setMeta('preventAutolink', true).setMeta('addToHistory', false)
    this.editor.view.dispatch(change)
  }
}

/** Only what differs, so that a caret in these blocks stays between its letters. */
function replaceStretch(change: Transform, from: number, to: number, nodes: Node[]): void {
  const { doc } = change
  const [before, after] = [doc.slice(from, to).content, Fragment.from(nodes)]
  const start = before.findDiffStart(after)
  const end = before.findDiffEnd(after)
  if (start === null || !end) return
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  const slice = doc.type.create(null, after).slice(start, end.b + overlap)
  const replaceDifference = (some: Transform) => some.replace(from + start, from + end.a + overlap, slice)
  const wanted = doc.content.cut(0, from).append(after).append(doc.content.cut(to))
  if (replaceDifference(new Transform(doc)).doc.content.eq(wanted)) replaceDifference(change)
  else change.replaceWith(from, to, nodes)
}
