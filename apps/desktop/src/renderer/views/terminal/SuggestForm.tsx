import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { type FormEvent, useState } from 'react'
import { Button } from '../../components/Button'
import { Input } from '../../components/Input'
import { useActOnce } from '../../lib/session'

export function SuggestForm({ terminalId, isAllowed }: { terminalId: Id<'terminals'>; isAllowed: boolean }) {
  // A new object at every change, so that text which was typed again isn't taken for the text that was sent.
  const [draft, setDraft] = useState({ command: '' })
  const [suggest, isSending] = useActOnce(api.terminals.suggest, { success: 'Suggested' })
  const maySubmit = isAllowed && !isSending && draft.command.trim() !== ''

  async function submit(event: FormEvent) {
    event.preventDefault()
    if (!maySubmit || !(await suggest({ terminalId, ...draft }))) return
    setDraft((present) => (present === draft ? { command: '' } : present))
  }

  return (
    <form className="terminal-suggest" aria-label="Suggest a command" onSubmit={submit}>
      <h2>Suggest a command</h2>
      <div className="terminal-acts">
        <Input
          className="mono"
          aria-label="Suggest a command"
          placeholder={isAllowed ? 'npm test' : 'View only'}
          spellCheck={false}
          disabled={!isAllowed}
          value={draft.command}
          onChange={(event) => setDraft({ command: event.target.value })}
        />
        <Button type="submit" icon="suggest" disabled={!maySubmit} pending={isSending}>
          Suggest
        </Button>
      </div>
      {!isAllowed && <p className="help">Suggestions require Suggest access or higher.</p>}
    </form>
  )
}
