/*
 * Shows the form for adding an agent, beside a preview that follows the name and look as they are
 * edited. Submitting runs through a one-at-a-time guard, creates the agent, connects it if an A2A
 * address was given, and then hands the new id to the parent and closes. The connection needs that
 * id, so the two requests can't be swapped or run together.
 */
import { api } from '@varlo/backend/api'
import { useEffect, useState } from 'react'
import { CharacterView } from '../../../characters/CharacterView'
import type { Look } from '../../../characters/looks'
import { Choice } from '../../../components/Choice'
import { Dialog } from '../../../components/Dialog'
import { Field } from '../../../components/Field'
import { Input } from '../../../components/Input'
import { DialogButtons } from '../../../components/work/DialogButtons'
import { useIsShown } from '../../../lib/react/isShown'
import { useOneAtATime } from '../../../lib/react/oneAtATime'
import type { AgentId } from '../../../lib/room/records'
import { useAct, useSession } from '../../../lib/session'
import { CredentialFields, credentialArg, EXAMPLE_ADDRESS, NO_CREDENTIAL } from './endpoint/CredentialFields'
import { characterOf, type LookChoices, LookFields } from './LookFields'
import type { Template } from './templates'

const PREVIEW_STATES = ['idle', 'working', 'waiting', 'done'] as const
const PREVIEW_STEP_MS = 2200

const CONNECTIONS = [
  { value: 'a2a', label: 'A2A' },
  { value: 'mcp', label: 'MCP' },
  { value: 'http', label: 'HTTP' },
  { value: 'cli', label: 'Command line' },
] as const

interface AddAgentProps {
  template?: Template
  onClose: () => void
  onAdded: (agentId: AgentId) => void
}

export function AddAgent({ template, onClose, onAdded }: AddAgentProps) {
  const { me } = useSession()
  const isShown = useIsShown()
  const [alone, isAdding] = useOneAtATime()
  const addAgent = useAct(api.agents.add, { success: 'Agent added to the team' })
  const connect = useAct(api.a2a.connect, { success: 'Connected. Reading its card.' })
  // The template seeds the name and look at mount only; a later change of the prop would not reach
  // the fields.
  const [name, setName] = useState<string>(template?.name ?? '')
  const [connection, setConnection] = useState<(typeof CONNECTIONS)[number]['value']>('mcp')
  const [cardUrl, setCardUrl] = useState('')
  const [credential, setCredential] = useState(NO_CREDENTIAL)
  // A template is stored whole, so its name and line travel along in this state. That does no harm
  // to what is saved, since characterOf picks out body, color and tool.
  const [look, setLook] = useState<LookChoices>(template ?? { body: 'watch', color: 'teal', tool: 'watch' })
  // An address typed under A2A stays in state when another connection is chosen, but no longer
  // counts. An address of spaces alone doesn't count either.
  const hasAddress = connection === 'a2a' && cardUrl.trim() !== ''

  // Without an id the dialog stays open with everything still filled in. Once there is one, the
  // agent exists, and the flow goes on whatever value connect resolves to.
  async function add() {
    const agentId = await addAgent({ name, connection, character: characterOf(look) })
    if (!agentId) return
    if (hasAddress) await connect({ agentId, cardUrl, credential: credentialArg(credential) })
    // The dialog may have been closed during the requests. Reporting the agent then would still
    // change the parent's selection, although the user has moved on.
    if (!isShown.current) return
    onAdded(agentId)
    onClose()
  }

  const footer = (
    <>
      <p className="help grow">Added by {me.name}. It can do at most what you can, and you're accountable for it.</p>
      <DialogButtons onCancel={onClose} type="submit" disabled={!name.trim()} pending={isAdding}>
        Add agent
      </DialogButtons>
    </>
  )

  return (
    <Dialog wide title="Add agent" onClose={onClose} onSubmit={() => alone(add)} footer={footer}>
      <div className="agents-adding">
        <Preview name={name || 'New agent'} character={characterOf(look)} />
        <div className="agents-form">
          <Field label="Name">
            <Input value={name} maxLength={24} placeholder="Lookout" onChange={({ target }) => setName(target.value)} />
          </Field>
          <Field label="Connects over">
            <Choice value={connection} options={CONNECTIONS} onChange={setConnection} />
          </Field>
          {connection === 'a2a' && (
            <Field label="A2A address (optional)" help="Sends work over A2A. Roda actions still use an agent key.">
              <Input
                value={cardUrl}
                placeholder={EXAMPLE_ADDRESS}
                onChange={({ target }) => setCardUrl(target.value)}
              />
            </Field>
          )}
          {hasAddress && <CredentialFields value={credential} onChange={setCredential} />}
          <LookFields value={look} onChange={setLook} />
          <div className="field">
            <span className="label">Default scopes</span>
            <p className="help">Post messages and read projects. Grant more per key.</p>
          </div>
        </div>
      </div>
    </Dialog>
  )
}

function Preview({ name, character }: { name: string; character: Look }) {
  const [step, setStep] = useState(0)
  useEffect(() => {
    // The updater form lets the timer count on from the latest step although the effect runs with
    // no dependencies.
    const timer = setInterval(() => setStep((last) => last + 1), PREVIEW_STEP_MS)
    return () => clearInterval(timer)
  }, [])
  // The step grows without end and wraps here: step 5 gives 5 % 4 = 1, which is 'working'. A full
  // round takes 4 × 2200 = 8800 ms.
  const state = PREVIEW_STATES[step % PREVIEW_STATES.length]
  return (
    <div className="agents-preview">
      <CharacterView character={character} state={state} size={150} label={name} lively />
      <b className="cut">{name}</b>
      <span className="hush">{state}</span>
    </div>
  )
}
