import { Editor, type JSONContent } from '@tiptap/core'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Button } from '../../../components/Button'
import { useSteadyHandlers } from '../../../lib/react/useSteady'
import { bringIntoSight, type ViewerPins } from '../comments/viewerPins'
import { CARET_EVENTS, goToEnd, readCaret } from './caret'
import { type CommentMarks, commentsExtension, DRAFT_ID, showMarks } from './commentsExtension'
import { DOC_EXTENSIONS, pinAt } from './docText'
import { keepSpelling, type RichDoc, writeMarkdown } from './richMarkdown'

const BUBBLE_GAP = 6
const BUBBLE_WIDTH = 112
const HIDE_BUBBLE_MS = 150

export interface EditorProps extends ViewerPins {
  anchors: CommentMarks['anchors']
  onChange: (markdown: string) => void
  onFound: (commentIds: string[]) => void
}

export function RichEditor({ doc, anchors, selected, draft, onPlace, ...given }: EditorProps & { doc: RichDoc }) {
  const scroller = useRef<HTMLDivElement>(null)
  const page = useRef<HTMLDivElement>(null)
  const editor = useRef<Editor>(undefined)
  const [bubble, setBubble] = useState<{ left: number; top: number }>()
  const on = useSteadyHandlers({ change: given.onChange, found: given.onFound, select: given.onSelect })

  useLayoutEffect(() => {
    const made = new Editor({
      element: page.current,
      extensions: [...DOC_EXTENSIONS, commentsExtension(on.select, on.found)],
      editorProps: {
        attributes: { class: 'doc-text', role: 'textbox', 'aria-multiline': 'true', 'aria-label': 'Doc' },
        handleDOMEvents: CARET_EVENTS,
        handleKeyDown: goToEnd,
      },
      onUpdate: () => on.change(writeMarkdown(made.state.doc)),
      onSelectionUpdate: () => setBubble(bubblePlace(made, scroller.current)),
      onBlur: () => setTimeout(hideUnlessFocused, HIDE_BUBBLE_MS),
    })
    // Tab leads from the text to the bubble.
    const hideUnlessFocused = () => scroller.current?.contains(document.activeElement) || setBubble(undefined)
    editor.current = made
    return () => made.destroy()
  }, [on])

  useLayoutEffect(() => {
    if (!editor.current) return
    replaceDoc(editor.current, doc.json)
    keepSpelling(editor.current.state.doc, doc.sources)
  }, [doc])

  useEffect(() => {
    const drafted = draft?.kind === 'text' ? [{ ...draft, id: DRAFT_ID }] : []
    if (editor.current) showMarks(editor.current.view, { anchors: [...anchors, ...drafted], selected })
  }, [doc, anchors, selected, draft])

  useEffect(() => {
    if (selected) bringIntoSight(page.current?.querySelector(`[data-comment="${selected}"]`), 'center')
  }, [selected])

  function comment() {
    const pin = editor.current && pinAt(editor.current.state.doc, editor.current.state.selection)
    setBubble(undefined)
    if (pin) onPlace(pin)
  }

  return (
    <div ref={scroller} className="doc-scroller">
      <div ref={page} className="doc-page" />
      {bubble && (
        <Button
          className="doc-bubble"
          icon="comment"
          style={bubble}
          onMouseDown={(event) => event.preventDefault()}
          onClick={comment}
        >
          Comment
        </Button>
      )}
    </div>
  )
}

/** Only the stretch that differs, so that the cursor and the scroll stay. It is no edit, and nothing to undo. */
function replaceDoc({ schema, view }: Editor, json: JSONContent): void {
  readCaret(view)
  const { state } = view
  const [before, after] = [state.doc, schema.nodeFromJSON(json)]
  const start = before.content.findDiffStart(after.content)
  const end = before.content.findDiffEnd(after.content)
  if (start === null || !end) return
  const overlap = Math.max(0, start - Math.min(end.a, end.b))
  let change = state.tr.replace(start, end.a + overlap, after.slice(start, end.b + overlap))
  if (!change.doc.eq(after)) change = state.tr.replaceWith(0, before.content.size, after.content)
  view.dispatch(change.setMeta('preventUpdate', true).setMeta('preventAutolink', true).setMeta('addToHistory', false))
}

function bubblePlace({ state, view }: Editor, scroller: HTMLElement | null) {
  if (!scroller || state.selection.empty || !pinAt(state.doc, state.selection)) return undefined
  const end = view.coordsAtPos(state.selection.to, -1)
  const box = scroller.getBoundingClientRect()
  return {
    left: Math.min(end.left - box.left, scroller.clientWidth - BUBBLE_WIDTH) + scroller.scrollLeft,
    top: end.bottom - box.top + scroller.scrollTop + BUBBLE_GAP,
  }
}
