import { type KeyboardEvent, useState } from 'react'
import { Button } from '../../../components/Button'
import { TextArea } from '../../../components/Input'
import { useOneAtATime } from '../../../lib/react/oneAtATime'

interface CommentBoxProps {
  label: string
  sendLabel: string
  autoFocus?: boolean
  /** Resolves to whether the room kept it. */
  onSend: (text: string) => Promise<boolean>
  onCancel?: () => void
}

export function CommentBox({ label, sendLabel, autoFocus, onSend, onCancel }: CommentBoxProps) {
  const [text, setText] = useState('')
  const [alone, isSending] = useOneAtATime()
  const isBlank = text.trim() === ''

  async function send() {
    if (!isBlank && (await alone(() => onSend(text)))) setText('')
  }

  function press(event: KeyboardEvent) {
    if (event.nativeEvent.isComposing) return
    if (event.key === 'Escape') onCancel?.()
    if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return
    event.preventDefault()
    void send()
  }

  return (
    <div className="comment-box">
      <TextArea
        data-focus-heir
        rows={2}
        aria-label={label}
        placeholder={label}
        autoFocus={autoFocus}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={press}
      />
      <span className="small hush cut grow" title="Comments are Markdown">
        {navigator.platform.includes('Mac') ? '⌘ Enter sends' : 'Ctrl+Enter sends'}
      </span>
      {onCancel && (
        <Button small variant="quiet" onClick={onCancel}>
          Cancel
        </Button>
      )}
      <Button small variant="primary" disabled={isBlank} pending={isSending} onClick={send}>
        {sendLabel}
      </Button>
    </div>
  )
}
