import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Dialog } from '../../../../components/Dialog'
import { Field } from '../../../../components/Field'
import { Input } from '../../../../components/Input'
import { DialogButtons } from '../../../../components/work/DialogButtons'
import { useIsShown } from '../../../../lib/react/isShown'
import { useOneAtATime } from '../../../../lib/react/oneAtATime'
import type { AgentId } from '../../../../lib/room/records'
import { useAct } from '../../../../lib/session'
import { CredentialFields, credentialArg, EXAMPLE_ADDRESS, NO_CREDENTIAL } from './CredentialFields'

export type EndpointMode = 'connect' | 'address' | 'token'

interface EndpointDialogProps {
  agentId: AgentId
  agentName: string
  mode: EndpointMode
  currentUrl?: string
  onClose: () => void
}

export function EndpointDialog({ agentId, agentName, mode, currentUrl = '', onClose }: EndpointDialogProps) {
  const isShown = useIsShown()
  const [alone, isSaving] = useOneAtATime()
  const connect = useAct(api.a2a.connect, { success: 'Connected. Reading its card.' })
  const update = useAct(api.a2a.update, { success: 'Saved. Reading its card.' })
  const setCredential = useAct(api.a2a.setCredential, { success: 'Token saved' })
  const [cardUrl, setCardUrl] = useState(mode === 'address' ? currentUrl : '')
  const [draft, setDraft] = useState(NO_CREDENTIAL)
  const credential = credentialArg(draft)

  async function send() {
    if (mode === 'token') return credential && setCredential({ agentId, credential })
    return mode === 'connect' ? connect({ agentId, cardUrl, credential }) : update({ agentId, cardUrl })
  }

  async function save() {
    if ((await alone(send)) && isShown.current) onClose()
  }

  const footer = (
    <DialogButtons
      onCancel={onClose}
      type="submit"
      disabled={mode === 'token' ? !credential : !cardUrl.trim()}
      pending={isSaving}
    >
      Save
    </DialogButtons>
  )
  const title = mode === 'token' ? `Token for ${agentName}` : `${agentName}'s A2A address`
  return (
    <Dialog title={title} onClose={onClose} onSubmit={save} footer={footer}>
      {mode !== 'token' && (
        <Field
          label="Address"
          help="Reads /.well-known/agent-card.json over HTTPS. Must be reachable by the server (A2A 1.0 or 0.3 JSON-RPC)."
        >
          <Input value={cardUrl} placeholder={EXAMPLE_ADDRESS} onChange={({ target }) => setCardUrl(target.value)} />
        </Field>
      )}
      {mode !== 'address' && <CredentialFields value={draft} onChange={setDraft} />}
    </Dialog>
  )
}
