import { api } from '@varlo/backend/api'
import { useMutation } from 'convex/react'
import { type FormEvent, type ReactNode, useState } from 'react'
import { Button } from '../../components/Button'
import { Field } from '../../components/Field'
import { Input } from '../../components/Input'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { track } from '../../lib/reports/analytics'
import type { TeamId } from '../../lib/room/records'
import { errorMessage, useToast } from '../../lib/session'

interface TeamFormsProps {
  onJoined: (teamId: TeamId) => void
  autoFocus?: boolean
  /** Whoever has just signed in and has no team can type its name at once. */
  isFocusHeir?: boolean
}

export function TeamForms({ onJoined, autoFocus, isFocusHeir }: TeamFormsProps) {
  const createTeam = useMutation(api.teams.create)
  const acceptInvite = useMutation(api.invites.accept)
  const [alone, isBusy] = useOneAtATime()
  const { show } = useToast()

  async function enter(event: 'team_created' | 'team_joined', call: () => Promise<TeamId>) {
    try {
      const teamId = await alone(call)
      if (!teamId) return
      track(event)
      onJoined(teamId)
    } catch (error) {
      show(errorMessage(error))
    }
  }

  return (
    <>
      <OneLineForm
        label="Create a team"
        placeholder="Team name"
        help="You'll be its first admin."
        primary
        autoFocus={autoFocus}
        isFocusHeir={isFocusHeir}
        isBusy={isBusy}
        onSubmit={(name) => enter('team_created', () => createTeam({ name }))}
      >
        Create
      </OneLineForm>
      <OneLineForm
        label="Join with an invite token"
        placeholder="Paste invite token"
        isBusy={isBusy}
        onSubmit={(pasted) => enter('team_joined', () => acceptInvite({ token: tokenIn(pasted) }))}
      >
        Join
      </OneLineForm>
    </>
  )
}

interface OneLineFormProps {
  label: string
  placeholder: string
  help?: string
  primary?: boolean
  autoFocus?: boolean
  isFocusHeir?: boolean
  isBusy: boolean
  onSubmit: (text: string) => void
  /** The button's words. */
  children: ReactNode
}

function OneLineForm(props: OneLineFormProps) {
  const { label, placeholder, help, primary, autoFocus, isFocusHeir, isBusy, onSubmit, children } = props
  const [text, setText] = useState('')
  const isBlank = text.trim() === ''

  function submit(event: FormEvent) {
    event.preventDefault()
    if (!isBlank) onSubmit(text)
  }

  return (
    <form onSubmit={submit}>
      <Field label={label} help={help}>
        <div className="gate-line">
          <Input
            autoFocus={autoFocus}
            data-focus-heir={isFocusHeir || undefined}
            placeholder={placeholder}
            value={text}
            onChange={(event) => setText(event.target.value)}
          />
          <Button type="submit" variant={primary ? 'primary' : 'plain'} disabled={isBusy || isBlank}>
            {children}
          </Button>
        </div>
      </Field>
    </form>
  )
}

/** People paste the whole link as often as the token, which stands after its "#". */
function tokenIn(pasted: string): string {
  return pasted.slice(pasted.lastIndexOf('#') + 1).trim()
}
