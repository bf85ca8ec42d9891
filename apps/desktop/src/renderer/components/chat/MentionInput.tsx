import {
  type ChangeEvent,
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import {
  addPick,
  insertMention,
  insideCodeFence,
  type Mentionable,
  type MentionOption,
  type MentionPick,
  mentionAt,
  mentionOptions,
  shiftPicks,
} from '../../lib/chat'
import { enterLatched, latchEnter } from '../../lib/chat/enterKey'
import { classes } from '../classes'
import { caretToEnd } from './caretToEnd'
import { MentionList } from './MentionList'
import { typeOver } from './typeOver'
import './MentionInput.css'

export interface MentionInputProps {
  value: string
  onChange: (text: string) => void
  picks?: readonly MentionPick[]
  onPicks?: (picks: MentionPick[]) => void
  members: readonly Mentionable[]
  everyone?: boolean
  me?: string
  placeholder?: string
  label: string
  /** 64 px unless the box grows with its text: then one line. */
  minHeight?: number
  autoGrow?: boolean
  enterSends?: boolean
  onSubmit?: () => void
  onCancel?: () => void
  onArrowUpEmpty?: () => void
  onPaste?: (event: ClipboardEvent<HTMLTextAreaElement>) => void
  inputRef?: RefObject<HTMLTextAreaElement | null>
  className?: string
}

/** A bare text box with a list of who can be mentioned, which opens above the nearest positioned element. */
export function MentionInput(props: MentionInputProps) {
  const { value, onChange, picks = [], onPicks, members, everyone, me, autoGrow } = props
  const ownRef = useRef<HTMLTextAreaElement>(null)
  const box = props.inputRef ?? ownRef
  const listId = useId()
  const [caret, setCaret] = useState(0)
  const [wanted, setWanted] = useState(0)
  const [isDismissed, setDismissed] = useState(true)
  const selectionBefore = useSelectionBeforeInput(box)
  const putCaret = useCaretAfterDrawing(box)
  useLayoutEffect(() => caretToEnd(box.current), [box])

  const word = isDismissed ? undefined : mentionAt(value, caret)
  const options = word ? mentionOptions(word.query, members, { everyone, me }) : []
  const active = Math.min(wanted, options.length - 1)
  const activeOption = options[active]

  function change({ target }: ChangeEvent<HTMLTextAreaElement>) {
    const edit = selectionBefore.current && { ...selectionBefore.current, caret: target.selectionStart }
    onPicks?.(shiftPicks(picks, value, target.value, edit))
    onChange(target.value)
    setCaret(target.selectionStart)
    setWanted(0)
    setDismissed(false)
  }

  function pick(option: MentionOption) {
    if (!word) return
    const written = insertMention(value, word.start, caret, option)
    const replacedTo = value.length - (written.text.length - written.caret)
    typeOver(box.current, word.start, replacedTo, written.text.slice(word.start, written.caret))
    onPicks?.(addPick(picks, value, written.text, word.start, option))
    onChange(written.text)
    putCaret(written.caret)
    setDismissed(true)
  }

  function pressInList(event: KeyboardEvent, option: MentionOption): boolean {
    const { key } = event
    if (key === 'ArrowDown') setWanted((active + 1) % options.length)
    else if (key === 'ArrowUp') setWanted((active + options.length - 1) % options.length)
    else if (key === 'Escape') setDismissed(true)
    else if (key === 'Enter' || key === 'Tab') {
      latchEnter()
      pick(option)
    } else return false
    return true
  }

  function press(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (event.nativeEvent.isComposing) return
    const isTaken = (activeOption && pressInList(event, activeOption)) || pressInText(event, props)
    if (!isTaken) return
    event.preventDefault()
    event.stopPropagation()
  }

  return (
    <>
      <textarea
        ref={box}
        dir="auto"
        className={classes('mention-input', props.className)}
        data-grows={autoGrow || undefined}
        style={{ minHeight: props.minHeight ?? (autoGrow ? undefined : 64) }}
        rows={1}
        value={value}
        placeholder={props.placeholder}
        aria-label={props.label}
        aria-autocomplete="list"
        aria-haspopup="listbox"
        aria-controls={activeOption && listId}
        aria-activedescendant={activeOption && `${listId}-${active}`}
        onChange={change}
        onSelect={(event) => setCaret(event.currentTarget.selectionStart)}
        onKeyDown={press}
        onPaste={props.onPaste}
        onBlur={() => setDismissed(true)}
      />
      {activeOption && <MentionList id={listId} options={options} active={active} onPoint={setWanted} onPick={pick} />}
    </>
  )
}

/** Answers whether the key was taken. */
function pressInText(event: KeyboardEvent<HTMLTextAreaElement>, props: MentionInputProps): boolean {
  const { value, enterSends, onSubmit, onCancel, onArrowUpEmpty } = props
  let action: (() => void) | undefined
  if (event.key === 'Enter') {
    if (event.repeat || enterLatched()) return !event.shiftKey
    const isPlain = !event.shiftKey && !event.altKey
    const sends = enterSends && isPlain && !insideCodeFence(value, event.currentTarget.selectionStart)
    if (sends || event.metaKey || event.ctrlKey) action = onSubmit
  } else if (event.key === 'Escape') action = onCancel
  else if (event.key === 'ArrowUp' && value === '') action = onArrowUpEmpty
  action?.()
  return action !== undefined
}

/** React's own `onBeforeInput` stays silent for deletions. */
function useSelectionBeforeInput(box: RefObject<HTMLTextAreaElement | null>) {
  const selection = useRef<{ start: number; end: number }>(undefined)
  useEffect(() => {
    const input = box.current
    if (!input) return
    const remember = () => {
      selection.current = { start: input.selectionStart, end: input.selectionEnd }
    }
    input.addEventListener('beforeinput', remember)
    return () => input.removeEventListener('beforeinput', remember)
  }, [box])
  return selection
}

/** Not a frame later: a fast typist's next letter would land at the end of the text. */
function useCaretAfterDrawing(box: RefObject<HTMLTextAreaElement | null>): (caret: number) => void {
  const [request, setRequest] = useState<{ caret: number }>()
  useLayoutEffect(() => {
    if (!request) return
    box.current?.focus({ preventScroll: true })
    box.current?.setSelectionRange(request.caret, request.caret)
  }, [box, request])
  return (caret) => setRequest({ caret })
}
