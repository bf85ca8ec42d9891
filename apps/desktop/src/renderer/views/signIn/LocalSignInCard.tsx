import { isEmailAddress } from '@varlo/backend/lib/emailAddresses'
import { type FormEvent, useRef, useState } from 'react'
import type { Person } from '../../../shared/signIn'
import { Button } from '../../components/Button'
import { Field } from '../../components/Field'
import { Input } from '../../components/Input'
import { Notice } from '../../components/Notice'
import { useOneAtATime } from '../../lib/react/oneAtATime'
import { errorMessage } from '../../lib/room/errorMessage'

export function LocalSignInCard({ onSignIn }: { onSignIn: (person: Person) => Promise<void> }) {
  const [name, setName] = useState('')
  const [email, setEmail] = useState('')
  const [wasSubmitted, setSubmitted] = useState(false)
  const [failure, setFailure] = useState<string>()
  const [alone, isBusy] = useOneAtATime()
  const nameBox = useRef<HTMLInputElement>(null)
  const emailBox = useRef<HTMLInputElement>(null)
  const person = { name: name.trim(), email: email.trim() }
  const nameProblem = person.name === '' && 'Enter your name.'
  const emailProblem = !isEmailAddress(person.email) && 'Enter a valid email address.'

  function submit(event: FormEvent) {
    event.preventDefault()
    setSubmitted(true)
    setFailure(undefined)
    if (nameProblem) nameBox.current?.focus()
    else if (emailProblem) emailBox.current?.focus()
    else alone(() => onSignIn(person)).catch((error) => setFailure(errorMessage(error)))
  }

  return (
    <form className="gate-panel sign-in-card" aria-labelledby="sign-in" noValidate onSubmit={submit}>
      <header>
        <h1 id="sign-in">Sign in</h1>
        <p className="hush">Your room runs on this computer, so there's no password.</p>
      </header>
      <Field label="Name" error={wasSubmitted && nameProblem}>
        <Input ref={nameBox} autoFocus value={name} onChange={(event) => setName(event.target.value)} />
      </Field>
      <Field
        label="Email"
        help="Use the same address again to come back to your teams."
        error={wasSubmitted && emailProblem}
      >
        <Input ref={emailBox} type="email" value={email} onChange={(event) => setEmail(event.target.value)} />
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
