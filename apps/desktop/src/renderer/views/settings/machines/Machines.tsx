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
  const [isLinking, setLinking] = useState(false)

  const listed = machines?.filter(({ belongsTo }) => belongsTo.kind === tab)
  const selected = listed?.find(({ machineId }) => machineId === chosenId) ?? listed?.[0]
  return (
    <>
      <TitleRow
        title="Machines"
        beside={<Tabs aria-label="Whose machines" value={tab} options={TABS} onChange={setTab} />}
      >
        {tab === 'team' && isAdmin && <AddCloudMachine />}
        <Button variant="primary" icon="plus" onClick={() => setLinking(true)}>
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
      {isLinking && <PairingDialog onClose={() => setLinking(false)} />}
    </>
  )
}

/** The dialog goes with its button when someone is an admin no longer: the room refuses them what it shows. */
function AddCloudMachine() {
  const [isAdding, setAdding] = useState(false)
  return (
    <>
      <Button icon="plus" onClick={() => setAdding(true)}>
        Add a cloud machine
      </Button>
      {isAdding && <CloudMachineDialog onClose={() => setAdding(false)} />}
    </>
  )
}

function emptyLine(tab: Whose, isAdmin: boolean): string {
  if (tab === 'person') return 'No personal machines yet. Link this computer to share its terminals.'
  if (isAdmin) return 'No team machines yet. Link a machine or add a cloud machine.'
  return 'No team machines yet. Ask an admin to add one.'
}
