import { isEmailAddress } from '@varlo/backend/lib/emailAddresses'
import { type FormEvent, useState } from 'react'
import type { Person } from '../../../shared/signIn'
import { Button } from '../../components/Button'
import { Field } from '../../components/Field'
import { Input } from '../../components/Input'
import { Notice } from '../../components/Notice'
import { errorMessage } from '../../lib/errorMessage'
import { useOneAtATime } from '../../lib/oneAtATime'

export function LocalSignInCard({ onSignIn }: { onSignIn: (person: Person) => Promise<void> }) {
  const [name, setName] = useState('')
  const [email, setEmail] = useState('')
  const [wasSubmitted, setSubmitted] = useState(false)
  const [failure, setFailure] = useState<string>()
  const [alone, isBusy] = useOneAtATime()
  const person = { name: name.trim(), email: email.trim() }
  const nameProblem = person.name === '' && 'Enter your name.'
  const emailProblem = !isEmailAddress(person.email) && 'Enter a valid email address.'

  function submit(event: FormEvent) {
    event.preventDefault()
    setSubmitted(true)
    setFailure(undefined)
    if (!nameProblem && !emailProblem) alone(() => onSignIn(person)).catch((error) => setFailure(errorMessage(error)))
  }

  return (
    <form className="gate-panel sign-in-card" aria-labelledby="sign-in" noValidate onSubmit={submit}>
      <header>
        <h1 id="sign-in">Sign in</h1>
        <p className="hush">Your room runs on this computer, so there's no password.</p>
      </header>
      <Field label="Name" error={wasSubmitted && nameProblem}>
        <Input autoFocus value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
      <Field
        label="Email"
        help="Use the same address again to come back to your teams."
        error={wasSubmitted && emailProblem}
      >
        <Input type="email" value={email} onChange={(event) => setEmail(event.target.value)} />
      </Field>
      {failure && (
        <Notice tone="failed" role="alert">
          {failure}
        </Notice>
      )}
      <Button type="submit" variant="primary" pending={isBusy} pendingText="Signing in">
        {isBusy ? 'Signing in…' : 'Sign in'}
      </Button>
    </form>
  )
}
