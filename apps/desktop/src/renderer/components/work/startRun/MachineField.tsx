import type { Id } from '@varlo/backend/dataModel'
import type { Machine } from '../../../lib/room/records'
import { Field } from '../../Field'
import { Fold } from '../../Fold'
import { type ListOption, OptionList } from '../../OptionList'
import { blockFor, machineLine, machineNote, type Start } from './machineWords'

interface MachineFieldProps {
  machines: readonly Machine[] | undefined
  start: Start
  value: Id<'machines'> | undefined
  onChange: (machineId: Id<'machines'>) => void
}

export function MachineField({ machines, ...choice }: MachineFieldProps) {
  return (
    <Field label="Machine">
      {machines?.length === 0 && <p className="start-run-fact">No machines are linked yet.</p>}
      {machines && machines.length > 0 && <MachineOptions machines={machines} {...choice} />}
    </Field>
  )
}

/** Machines that can't take a run are folded away, unless there are no others. */
function MachineOptions({ machines, start, ...choice }: MachineFieldProps & { machines: readonly Machine[] }) {
  const options = machines.map((machine) => toOption(machine, start))
  const open = options.filter((option) => !option.disabled)
  const blocked = options.filter((option) => option.disabled)
  if (open.length === 0 || blocked.length === 0) return <OptionList {...choice} options={options} />
  const fold = (
    <Fold label={`${blocked.length} can't take a run now: ${blocked.map(({ label }) => label).join(', ')}`}>
      <OptionList {...choice} aria-label="Machines that can't take a run now" options={blocked} />
    </Fold>
  )
  return <OptionList {...choice} options={open} footer={fold} />
}

function toOption(machine: Machine, start: Start): ListOption<Id<'machines'>> {
  return {
    value: machine.machineId,
    label: machine.name,
    icon: 'machine',
    note: machineNote(machine, start),
    help: machineLine(machine, start),
    disabled: Boolean(blockFor(machine, start)),
  }
}
