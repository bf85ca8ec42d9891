import { type KeyboardEvent, useSyncExternalStore } from 'react'
import { Button } from '../../../components/Button'
import { caretToEnd } from '../../../components/chat/caretToEnd'
import { TextArea } from '../../../components/Input'
import { keepUntilTaken, keyToSend, NO_WORDS, type Words } from '../../../lib/chat/unsentWords'
import { useOneAtATime } from '../../../lib/react/oneAtATime'
import type { Store } from '../../../lib/react/store'

interface CommentBoxProps {
  /** What was written and not sent. */
  unsent: Store<Words>
  label: string
  sendLabel: string
  autoFocus?: boolean
  /** Resolves to whether the room has taken it, and its words may go. */
  onSend: (body: string, idempotencyKey: string) => Promise<boolean>
  onCancel?: () => void
}

export function CommentBox({ unsent, label, sendLabel, autoFocus, onSend, onCancel }: CommentBoxProps) {
  const { text } = useSyncExternalStore(unsent.subscribe, unsent.read)
  const [alone, isSending] = useOneAtATime()
  const isBlank = text.trim() === ''

  async function send() {
    if (!isBlank) await alone(() => keepUntilTaken(unsent, text, () => onSend(text, keyToSend(unsent, text))))
  }

  const cancel =
    onCancel &&
    (() => {
      unsent.write(NO_WORDS)
      onCancel()
    })

  function press(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') cancel?.()
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
    event.preventDefault()
    void send()
  }

  return (
    <div className="comment-box">
      <TextArea
        ref={caretToEnd}
        data-focus-heir
        rows={2}
        aria-label={label}
        placeholder={label}
        autoFocus={autoFocus}
        value={text}
        onChange={(event) => unsent.write({ text: event.target.value })}
        onKeyDown={press}
      />
      <span className="small hush cut grow" title="Comments are Markdown">
        {navigator.platform.includes('Mac') ? '⌘ Enter sends' : 'Ctrl+Enter sends'}
      </span>
      {onCancel && (
        <Button small variant="quiet" onClick={cancel}>
          Cancel
        </Button>
      )}
      <Button small variant="primary" disabled={isBlank} pending={isSending} onClick={send}>
        {sendLabel}
      </Button>
    </div>
  )
}
