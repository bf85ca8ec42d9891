import { api } from '@varlo/backend/api'
import { useState } from 'react'
import { Button } from '../../../components/Button'
import { Empty } from '../../../components/Empty'
import { Tabs } from '../../../components/Tabs'
import { TitleRow } from '../../../components/TitleRow'
import type { Machine } from '../../../lib/room/records'
import { useSession, useZozuQuery } from '../../../lib/session'
import { mineOn } from '../../../lib/work/work'
import { CloudMachineDialog } from '../cloud/CloudMachineDialog'
import { StuckDeletes } from '../cloud/StuckDeletes'
import { PairingDialog } from '../pairing/PairingDialog'
import { MachineList } from './MachineList'
import { MachinePanel } from './MachinePanel'
import './machines.css'

type Whose = Machine['belongsTo']['kind']

const TABS: { value: Whose; label: string }[] = [
  { value: 'person', label: 'Personal' },
  { value: 'team', label: 'Team' },
]

export function Machines() {
  const { me, isAdmin } = useSession()
  const machines = useZozuQuery(api.machines.list, {})
  const [tab, setTab] = useState<Whose>('person')
  const [chosenId, setChosenId] = useState<Machine['machineId']>()
  const [dialog, setDialog] = useState<'pairing' | 'cloud'>()
  const closeDialog = () => setDialog(undefined)

  const listed = machines?.filter(({ belongsTo }) => belongsTo.kind === tab)
  const selected = listed?.find(({ machineId }) => machineId === chosenId) ?? listed?.[0]
  return (
    <>
      <TitleRow
        title="Machines"
        beside={<Tabs aria-label="Whose machines" value={tab} options={TABS} onChange={setTab} />}
      >
        {tab === 'team' && isAdmin && (
          <Button icon="plus" onClick={() => setDialog('cloud')}>
            Add a cloud machine
          </Button>
        )}
        <Button variant="primary" icon="plus" onClick={() => setDialog('pairing')}>
          Link a machine
        </Button>
      </TitleRow>
      {tab === 'team' && <StuckDeletes />}
      {listed?.length === 0 && <Empty>{emptyLine(tab, isAdmin)}</Empty>}
      {listed && selected && (
        <div className="machines">
          <MachineList machines={listed} selectedId={selected.machineId} onSelect={setChosenId} />
          <MachinePanel key={selected.machineId} machine={selected} mine={mineOn(selected, me.memberId)} />
        </div>
      )}
      {dialog === 'cloud' && <CloudMachineDialog onClose={closeDialog} />}
      {dialog === 'pairing' && <PairingDialog onClose={closeDialog} />}
    </>
  )
}

function emptyLine(tab: Whose, isAdmin: boolean): string {
  if (tab === 'person') return 'No personal machines yet. Link this computer to share its terminals.'
  if (isAdmin) return 'No team machines yet. Link a machine or add a cloud machine.'
  return 'No team machines yet. Ask an admin to add one.'
}
