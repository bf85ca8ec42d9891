import type { Scope } from '@varlo/backend/lib/scopes'
import { useState } from 'react'
import { Button } from '../../../../components/Button'
import { ScopePicker } from './ScopePicker'

interface KeyActionsProps {
  scopes: Scope[]
  onSave: (scopes: Scope[]) => Promise<unknown>
  onRevoke: () => Promise<unknown>
}

export function KeyActions({ scopes, onSave, onRevoke }: KeyActionsProps) {
  const [step, setStep] = useState<'idle' | 'editing' | 'confirming'>('idle')
  const [changed, setChanged] = useState<Scope[]>()
  // Until something is ticked here, the key's own: another window may have changed them.
  const draft = changed ?? scopes

  async function save() {
    if (await onSave(draft)) setChanged(undefined)
    setStep('idle')
  }

  function cancel() {
    if (step === 'editing') setChanged(undefined)
    setStep('idle')
  }

  const cancelButton = (
    <Button small variant="quiet" data-focus-heir onClick={cancel}>
      Cancel
    </Button>
  )
  return (
    <div className="agents-form">
      {step === 'editing' && <ScopePicker value={draft} onChange={setChanged} />}
      {/* Keyed, or the focus would stay on whichever button takes the pressed one's place. */}
      <div key={step} className="settings-buttons">
        {step === 'idle' && (
          <>
            <Button small data-focus-heir onClick={() => setStep('editing')}>
              Change scopes
            </Button>
            <Button small variant="danger" onClick={() => setStep('confirming')}>
              Revoke
            </Button>
          </>
        )}
        {step === 'editing' && (
          <Button small variant="primary" onClick={save}>
            Save scopes
          </Button>
        )}
        {step === 'confirming' && (
          <>
            <span role="alert">Revoke this key? It stops working immediately.</span>
            <Button small variant="destroy" onClick={onRevoke}>
              Revoke key
            </Button>
          </>
        )}
        {step !== 'idle' && cancelButton}
      </div>
    </div>
  )
}
