import { api } from '@varlo/backend/api'
import { type FormEvent, type KeyboardEvent, useState } from 'react'
import { Button } from '../../components/Button'
import { CodeBlock } from '../../components/Cmd'
import { Input } from '../../components/Input'
import { Tip } from '../../components/Tip'
import type { TerminalSuggestion } from '../../lib/records'
import { useAct, useActOnce } from '../../lib/session'
import { showTyped } from '../../lib/states'

interface SuggestionsProps {
  suggestions: TerminalSuggestion[]
  isDriver: boolean
  offline: boolean
}

export function Suggestions({ suggestions, isDriver, offline }: SuggestionsProps) {
  const [edit, setEdit] = useState<{ suggestionId: string; command: string }>()
  if (suggestions.length === 0) return <p className="hush">None waiting.</p>

  return suggestions.map((suggestion) => {
    const { suggestionId, from, command } = suggestion
    return (
      <div key={suggestionId} className="terminal-request">
        <p className="hush">{from.name} suggests</p>
        {isDriver ? (
          <DriversChoice
            suggestion={suggestion}
            edited={edit?.suggestionId === suggestionId ? edit.command : undefined}
            onEdit={(edited) => setEdit(edited === undefined ? undefined : { suggestionId, command: edited })}
            offline={offline}
          />
        ) : (
          <>
            <Command command={command} />
            <p className="help">Only the person in control can send suggestions.</p>
          </>
        )}
      </div>
    )
  })
}

interface DriversChoiceProps {
  suggestion: TerminalSuggestion
  /** The editor's text while it is open. */
  edited: string | undefined
  onEdit: (edited: string | undefined) => void
  offline: boolean
}

function DriversChoice({ suggestion: { suggestionId, command }, edited, onEdit, offline }: DriversChoiceProps) {
  const [send, isSending] = useActOnce(api.terminals.sendSuggestion)
  const dismiss = useAct(api.terminals.dismissSuggestion)
  const isEditing = edited !== undefined

  function submit(event: FormEvent) {
    event.preventDefault()
    if (offline) return
    if (isEditing) onEdit(undefined)
    void send({ suggestionId, ...(isEditing && edited !== command && { command: edited }) })
  }

  function leaveOnEscape(event: KeyboardEvent) {
    if (event.key === 'Escape') onEdit(undefined)
  }

  return (
    <form onSubmit={submit}>
      {isEditing ? (
        <Input
          className="mono"
          aria-label="Command to send"
          autoFocus
          spellCheck={false}
          value={edited}
          onChange={(event) => onEdit(event.target.value)}
          onKeyDown={leaveOnEscape}
        />
      ) : (
        <Command command={command} />
      )}
      <div className="terminal-acts">
        <Tip label={offline ? "The machine is offline, so this can't reach it." : undefined}>
          <Button type="submit" variant="primary" aria-disabled={offline || undefined} pending={isSending}>
            Send
          </Button>
        </Tip>
        {!isEditing && <Button onClick={() => onEdit(command)}>Edit</Button>}
        <Button variant="quiet" onClick={() => dismiss({ suggestionId })}>
          Dismiss
        </Button>
      </div>
      {offline && <p className="help">The machine is offline. Send it once it's back.</p>}
    </form>
  )
}

/** With its control keys made visible: Control+U, for one, would wipe out the harmless start that the driver has read. */
function Command({ command }: { command: string }) {
  return <CodeBlock>{showTyped(command)}</CodeBlock>
}
