import { api } from '@varlo/backend/api'
import { ModeOptions } from '../../../components/work/RunMode'
import { useNav } from '../../../lib/navigation/nav'
import type { ListedTerminal, Machine } from '../../../lib/room/records'
import { useAct, useSession, useZozuQuery } from '../../../lib/session'
import { harnessLabel } from '../../../lib/words/format'
import { CloudMachineSection } from '../cloud/CloudMachineSection'
import { GoingRow } from '../pieces/GoingRow'
import { Setting } from '../pieces/Setting'
import { MachineAccess } from './MachineAccess'
import { MachineHead } from './MachineHead'
import { MachineProfiles } from './MachineProfiles'
import { MachineSharing } from './MachineSharing'
import { MachineSlots } from './MachineSlots'
import { MachineSpaces } from './MachineSpaces'
import { MachineVudTabs } from './MachineVudTabs'
import { ownerWords } from './machineWords'
import { MachineT3Threads } from './threads/MachineT3Threads'

export interface MachineSectionProps {
  machine: Machine
  mayChange: boolean
}

export function MachinePanel({ machine, mine }: { machine: Machine; mine: boolean }) {
  const { isAdmin } = useSession()
  const terminals = useZozuQuery(api.terminals.list, { machineId: machine.machineId })
  const section = { machine, mayChange: machine.belongsTo.kind === 'team' ? isAdmin : mine }
  const owner = ownerWords(machine, mine)
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: with every control disabled it must still scroll by keyboard
    <section className="settings-page" aria-label={machine.name} tabIndex={0}>
      <MachineHead {...section} />
      {machine.cloud && <CloudMachineSection machine={machine} cloud={machine.cloud} />}
      <MachineAccess {...section} owner={owner} terminals={terminals ?? []} />
      <MachineMode {...section} />
      <MachineSlots {...section} owner={owner} />
      <MachineProfiles {...section} />
      <LiveTerminals terminals={terminals} />
      <MachineSpaces {...section} />
      {section.mayChange && machine.vud?.available && <MachineVudTabs machine={machine} />}
      <MachineT3Threads machineId={machine.machineId} sharingStopped={machine.sharingStopped} />
      <MachineSharing {...section} />
    </section>
  )
}

function MachineMode({ machine: { machineId, mostPermissiveMode }, mayChange }: MachineSectionProps) {
  const update = useAct(api.machines.updateSettings)
  return (
    <div className="setting">
      <ModeOptions
        label="Most an agent may do on its own here"
        value={mostPermissiveMode}
        locked={!mayChange}
        onPick={(mode) => update({ machineId, mostPermissiveMode: mode })}
      />
      <p className="help">
        The most a run here may do. Every machine starts at Ask before acting. Lowering it lowers T3 Code threads here
        at once. Terminals keep the mode they started with.
      </p>
    </div>
  )
}

function LiveTerminals({ terminals }: { terminals: ListedTerminal[] | undefined }) {
  const nav = useNav()
  return (
    <Setting label="Live terminals" help={terminals?.length === 0 && 'No live terminals.'}>
      {terminals?.map(({ terminalId, title, tool, driver, startedBy, usesSlot, access, loweredFrom }) => (
        <GoingRow
          key={terminalId}
          title={title}
          facts={[
            harnessLabel(tool),
            driver && `controlled by ${driver.name}`,
            `started by ${startedBy.name}`,
            usesSlot && 'uses a slot',
          ]}
          access={access}
          loweredFrom={loweredFrom}
          onOpen={() => nav.openTerminal(terminalId)}
        />
      ))}
    </Setting>
  )
}
