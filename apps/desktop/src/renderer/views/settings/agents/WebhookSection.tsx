/*
 * Shows an agent's webhook and lets the person who added the agent set or replace it; others who
 * may manage the agent can only remove it. Opening the editor fills in the stored address, a
 * successful save closes it, and the display is then drawn from the query rather than from what
 * was typed.
 */
import { api } from '@varlo/backend/api'
import { type FormEvent, type KeyboardEvent, useState } from 'react'
import { Button } from '../../../components/Button'
import { Field } from '../../../components/Field'
import { Input } from '../../../components/Input'
import { NO_CAPTURE } from '../../../lib/reports/analytics'
import { useAct, useActOnce, useZozuQuery } from '../../../lib/session'
import { agoText } from '../../../lib/words/format'
import { Setting } from '../pieces/Setting'
import type { AgentSectionProps } from './agent'

export function WebhookSection({ agent: { agentId, name }, canManage, isAdder }: AgentSectionProps) {
  const webhook = useZozuQuery(api.webhooks.get, { agentId })
  const [set, isSaving] = useActOnce(api.webhooks.set, { success: 'Webhook saved' })
  const remove = useAct(api.webhooks.remove, { success: 'Webhook removed' })
  // Once it has been open, the button that opens it takes the focus as it comes back.
  const [editor, setEditor] = useState<'open' | 'closed'>()
  const [url, setUrl] = useState('')
  const [key, setKey] = useState('')
  // Undefined means still loading, which must not pass for having no webhook, or the Add button
  // would flash up. The return has to stay below the hooks, which must run at every render.
  if (webhook === undefined) return null
  // Checking the adder here as well closes the form if the viewer stops being the adder while it
  // is open.
  const isEditing = editor === 'open' && isAdder

  async function save(event: FormEvent) {
    event.preventDefault()
    // Without a result the form stays open with both fields as typed. On success the key is
    // dropped from state, so reopening the form starts with that field empty.
    if (!(await set({ agentId, url, key }))) return
    setKey('')
    setEditor('closed')
  }

  // Stops the event as well, so that Escape closes this form without also reaching handlers
  // further up.
  function closeOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return
    event.preventDefault()
    event.stopPropagation()
    setEditor('closed')
  }

  // Fills in the address only: the record offers a hint of the key, not the key, so replacing the
  // webhook means entering the key again.
  function open() {
    if (webhook) setUrl(webhook.url)
    setEditor('open')
  }

  // Shared by Add and Replace, which never show together, since one needs a missing webhook and
  // the other a stored one. At first the editor state is undefined, so neither takes the focus
  // when the page loads.
  const opener = { onClick: open, autoFocus: editor === 'closed' }
  const add = isAdder && !webhook && !isEditing && (
    <Button small icon="plus" {...opener}>
      Add
    </Button>
  )
  return (
    <Setting label="Routine webhook" side={add}>
      {webhook && (
        <div>
          <p className="hush cut" title={webhook.url}>
            {webhook.url}
          </p>
          <p className="help">
            Key {webhook.hint}, set by {webhook.setBy.name} {agoText(webhook.setAt)}.
          </p>
        </div>
      )}
      {!webhook && !isEditing && (
        <p className="hush">
          For Grok Bot: paste a routine's webhook URL and key. Messages for {name} trigger that routine.
        </p>
      )}
      {isEditing && (
        <form className="agents-form" onSubmit={save} onKeyDown={closeOnEscape}>
          <Field label="POST to">
            <Input autoFocus value={url} placeholder="https://" onChange={({ target }) => setUrl(target.value)} />
          </Field>
          <Field label="Key" help="Sent as a bearer token. Stored encrypted and never shown again.">
            <Input type="password" className={NO_CAPTURE} value={key} onChange={({ target }) => setKey(target.value)} />
          </Field>
          <div className="settings-buttons">
            <Button type="submit" variant="primary" disabled={!url.trim() || !key.trim()} pending={isSaving}>
              Save webhook
            </Button>
            <Button variant="quiet" onClick={() => setEditor('closed')}>
              Cancel
            </Button>
          </div>
        </form>
      )}
      {canManage && webhook && !isEditing && (
        <div className="settings-buttons">
          {isAdder && (
            <Button small {...opener}>
              Replace
            </Button>
          )}
          <Button small variant="danger" onClick={() => remove({ agentId })}>
            Remove
          </Button>
        </div>
      )}
    </Setting>
  )
}
