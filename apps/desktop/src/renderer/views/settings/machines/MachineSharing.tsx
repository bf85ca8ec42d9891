import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import { ConfirmDialog } from '../../../components/ConfirmDialog'
import { useAct } from '../../../lib/session'
import { Setting } from '../pieces/Setting'
import type { MachineSectionProps } from './MachinePanel'

export function MachineSharing({
  machine: { machineId, name, sharingStopped, cloud },
  mayChange,
}: MachineSectionProps) {
  const stop = useAct(api.machines.stopSharing, { success: 'Sharing stopped on this machine' })
  const resume = useAct(api.machines.resumeSharing, { success: 'Sharing resumed' })
  const unlink = useAct(api.machines.unlink, { success: 'Machine unlinked' })
  const [asked, setAsked] = useState<'stop' | 'unlink'>()
  const close = () => setAsked(undefined)
  const ending = cloud ? 'Delete the machine above to remove it.' : 'Unlinking revokes room access immediately.'
  return (
    <Setting label="Sharing" help={`Stopping sharing ends active terminals immediately. ${ending}`}>
      <div className="settings-buttons">
        <Button
          variant={sharingStopped ? 'plain' : 'danger'}
          disabled={!mayChange}
          onClick={() => (sharingStopped ? resume({ machineId }) : setAsked('stop'))}
        >
          {sharingStopped ? 'Resume sharing' : 'Stop sharing everything'}
        </Button>
        {!cloud && (
          <Button variant="danger" disabled={!mayChange} onClick={() => setAsked('unlink')}>
            Unlink this machine
          </Button>
        )}
      </div>
      {asked === 'stop' && (
        <ConfirmDialog
          title="Stop sharing everything?"
          confirmLabel="Stop sharing"
          danger
          onConfirm={() => stop({ machineId }).then(close)}
          onClose={close}
        >
          Active shared terminals on {name} end immediately. You can resume sharing later.
        </ConfirmDialog>
      )}
      {asked === 'unlink' && (
        <ConfirmDialog
          title="Unlink this machine?"
          confirmLabel="Unlink"
          danger
          onConfirm={() => unlink({ machineId }).then(close)}
          onClose={close}
        >
          Revokes room access to {name} immediately. Re-pair with a new code to reconnect.
        </ConfirmDialog>
      )}
    </Setting>
  )
}
