/*
 * Collects a name and scopes for an agent's key, has the backend create it, then turns the same
 * dialog into a one-time display of the returned secret. Whether `secret` is set drives
 * everything: the footer, the body, and whether a submit still creates a key. From state the
 * secret goes to the copy button and to `ConnectAgent`, and it is gone once the dialog unmounts.
 */
import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../../components/Button'
import { CopyButton } from '../../../../components/Copy'
import { Dialog } from '../../../../components/Dialog'
import { Field } from '../../../../components/Field'
import { Input } from '../../../../components/Input'
import { Notice } from '../../../../components/Notice'
import { DialogButtons } from '../../../../components/work/DialogButtons'
import { useBridgeCli } from '../../../../lib/app/bridgeCli'
import { NO_CAPTURE } from '../../../../lib/reports/analytics'
import type { AgentId } from '../../../../lib/room/records'
import { useActOnce } from '../../../../lib/session'
import { ConnectAgent } from './ConnectAgent'
import { DEFAULT_SCOPES, ScopePicker } from './ScopePicker'

interface NewKeyProps {
  agentId: AgentId
  agentName: string
  onClose: () => void
}

/** The only place that ever holds the secret. */
export function NewKey({ agentId, agentName, onClose }: NewKeyProps) {
  const [createKey, isCreating] = useActOnce(api.agents.createKey)
  // Asked while the person still names the key, so that the command beside it stands still.
  const { status } = useBridgeCli()
  const [name, setName] = useState('')
  const [scopes, setScopes] = useState(DEFAULT_SCOPES)
  // Stays undefined until a key was created. Nothing here sets it back, so the form can't return
  // while this dialog is mounted.
  const [secret, setSecret] = useState<string>()

  // Runs on each submit of the dialog, also after the key exists. The check on `secret` keeps such
  // a submit from creating a second key. An empty result leaves the form as it was, with name and
  // scopes still filled in.
  async function create() {
    const key = secret ? undefined : await createKey({ agentId, name, scopes })
    if (key) setSecret(key.secret)
  }

  // Before creation, a name of blanks alone or an empty scope list blocks the submit. Afterwards
  // the one button left closes the dialog.
  const footer = secret ? (
    <Button variant="primary" forGood onClick={onClose}>
      I saved it
    </Button>
  ) : (
    <DialogButtons onCancel={onClose} type="submit" disabled={!name.trim() || scopes.length === 0} pending={isCreating}>
      Create key
    </DialogButtons>
  )

  return (
    <Dialog wide title={`New key for ${agentName}`} onClose={onClose} onSubmit={create} footer={footer}>
      {secret ? (
        <>
          <Notice tone="waiting" role="alert">
            Shown only once. Copy it now and store it where the agent runs. If you lose it, create a new key.
          </Notice>
          <figure className="command-box" aria-label="Secret" tabIndex={-1} data-focus-heir>
            <code className={NO_CAPTURE}>{secret}</code>
            <CopyButton text={secret} label="Copy secret" />
          </figure>
          <ConnectAgent {...{ agentName, secret, status }} />
        </>
      ) : (
        <>
          <Field label="Key name">
            <Input value={name} placeholder="CI job" onChange={({ target }) => setName(target.value)} />
          </Field>
          <ScopePicker value={scopes} onChange={setScopes} />
        </>
      )}
    </Dialog>
  )
}
