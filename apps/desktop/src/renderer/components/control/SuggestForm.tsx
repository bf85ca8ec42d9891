import { type FormEvent, useState } from 'react'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { Button } from '../Button'
import { Input } from '../Input'
import './control.css'

interface SuggestFormProps {
  title: string
  example: string
  isCommand?: boolean
  maxLength?: number
  isAllowed: boolean
  onSuggest: (text: string) => Promise<unknown>
}

export function SuggestForm({ title, example, isCommand, maxLength, isAllowed, onSuggest }: SuggestFormProps) {
  // A new object at every change, so that text which was typed again isn't taken for the text that was sent.
  const [draft, setDraft] = useState({ text: '' })
  const [alone, isSending] = useOneAtATime()
  const maySubmit = isAllowed && !isSending && draft.text.trim() !== ''

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!maySubmit || !(await alone(() => onSuggest(draft.text)))) return
    setDraft((present) => (present === draft ? { text: '' } : present))
  }

  return (
    <form data-no-focus-heir className="control-suggest" aria-label={title} onSubmit={submit}>
      <h2>{title}</h2>
      <div className="control-acts">
        <Input
          className={isCommand ? 'mono' : undefined}
          aria-label={title}
          placeholder={isAllowed ? example : 'View only'}
          spellCheck={!isCommand}
          maxLength={maxLength}
          disabled={!isAllowed}
          value={draft.text}
          onChange={(event) => setDraft({ text: event.target.value })}
        />
        <Button type="submit" icon="suggest" disabled={!maySubmit} pending={isSending}>
          Suggest
        </Button>
      </div>
      {!isAllowed && <p className="help">Suggestions require Suggest access or higher.</p>}
    </form>
  )
}
