import { api } from '@varlo/backend/api'
import { type SyntheticEvent, useState } from 'react'
import { Button } from '../../../components/Button'
import { Field } from '../../../components/Field'
import { Input } from '../../../components/Input'
import { useActOnce } from '../../../lib/session'

const MAX_STATUS_LENGTH = 80

interface StatusFormProps {
  status: string
  onSet: () => void
  onCancel: () => void
}

export function StatusForm({ status, onSet, onCancel }: StatusFormProps) {
  const [setStatus, isSaving] = useActOnce(api.members.setStatus)
  const [typed, setTyped] = useState(status)

  async function save(text: string | null) {
    if (await setStatus({ text })) onSet()
  }

  function submit(event: SyntheticEvent) {
    event.preventDefault()
    void save(typed.trim() || null)
  }

  return (
    <form onSubmit={submit}>
      <Field label="Your status">
        <Input
          placeholder="What are you working on?"
          maxLength={MAX_STATUS_LENGTH}
          value={typed}
          onChange={(event) => setTyped(event.target.value)}
        />
      </Field>
      <footer>
        {status && (
          <Button variant="quiet" flush="start" pending={isSaving} onClick={() => save(null)}>
            Clear
          </Button>
        )}
        <span className="grow" />
        <Button onClick={onCancel}>Cancel</Button>
        <Button type="submit" variant="primary" pending={isSaving} disabled={typed.trim() === status}>
          Save
        </Button>
      </footer>
    </form>
  )
}
