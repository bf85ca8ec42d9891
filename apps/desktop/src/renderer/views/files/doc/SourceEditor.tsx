import { MAX_QUOTE_LENGTH } from '@varlo/backend/lib/fileRules'
import { visibleText } from '@varlo/backend/lib/visibleText'
import { cutWhole } from '@varlo/protocol/cutWhole'
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Button } from '../../../components/Button'
import { typeOver } from '../../../components/chat/typeOver'
import { useSteadyHandler } from '../../../lib/react/useSteady'
import { missingGap, movedPlace } from '../sync/changes'
import { foundInSource, surroundingsInSource } from '../sync/quotes'
import type { EditorProps } from './RichEditor'
import { richKeeps } from './richMarkdown'
import { takeTyping } from './typedAhead'

const RECHECK_MS = 400

interface SourceEditorProps extends EditorProps {
  shown: { content: string }
  /** Whether the rich editor could keep what was typed. */
  onKept: (isKept: boolean) => void
}

export function SourceEditor({ shown, anchors, caret, onChange, onFound, onKept, onPlace }: SourceEditorProps) {
  const box = useRef<HTMLTextAreaElement>(null)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [quote, setQuote] = useState('')
  const reportFound = useSteadyHandler(() => onFound(foundInSource(box.current?.value ?? '', anchors)))
  const recheck = useSteadyHandler((text: string) => {
    onKept(richKeeps(text))
    reportFound()
  })

  useLayoutEffect(() => {
    if (box.current) replaceText(box.current, shown.content)
    return () => clearTimeout(timer.current)
  }, [shown])
  useEffect(() => reportFound(), [reportFound, shown, anchors])
  useLayoutEffect(() => {
    const element = box.current
    if (!element) return
    if (caret.current) {
      const place = movedPlace(caret.current.place, caret.current.source, element.value)
      const typed = takeTyping().join('')
      element.focus()
      element.setSelectionRange(place, place)
      if (typed) typeOver(element, place, place, typed)
    }
    return () => {
      const isFocused = document.activeElement === element
      caret.current = isFocused ? { source: element.value, place: element.selectionStart } : undefined
    }
  }, [caret])

  function change(text: string) {
    onChange(() => text)
    clearTimeout(timer.current)
    timer.current = setTimeout(() => recheck(text), RECHECK_MS)
  }

  function select({ value, selectionStart, selectionEnd }: HTMLTextAreaElement) {
    setQuote(cutWhole(visibleText(value.slice(selectionStart, selectionEnd)).trim(), MAX_QUOTE_LENGTH))
  }

  function comment() {
    const { value = '', selectionStart = 0 } = box.current ?? {}
    onPlace({ kind: 'text', quote, ...surroundingsInSource(value, selectionStart, quote) })
  }

  return (
    <>
      <textarea
        ref={box}
        dir="auto"
        className="doc-source"
        aria-label="Markdown source"
        spellCheck={false}
        onChange={(event) => change(event.target.value)}
        onSelect={(event) => select(event.currentTarget)}
      />
      {quote && (
        <div className="files-tools">
          <Button icon="comment" onClick={comment}>
            Comment on selection
          </Button>
        </div>
      )}
    </>
  )
}

/** Someone else's save leaves the selection on the same words. */
function replaceText(box: HTMLTextAreaElement, text: string): void {
  const { value, selectionStart, selectionEnd, selectionDirection, scrollTop } = box
  box.value = text
  if (value === '') return
  const [start = 0, end = 0] = [selectionStart, selectionEnd].map((place) => movedPlace(place, value, box.value))
  box.setSelectionRange(start, end, selectionDirection)
  const gap = start === end && missingGap(selectionEnd, value, box.value)
  if (gap) box.setRangeText(gap.text, gap.place, gap.place, 'end')
  box.scrollTop = scrollTop
}
