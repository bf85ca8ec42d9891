import type { KeyboardEvent } from 'react'
import { Icon } from '../../../components/Icon'
import type { Machine } from '../../../lib/room/records'
import { useSession } from '../../../lib/session'
import { listLine } from './machineWords'

interface MachineListProps {
  machines: Machine[]
  selectedId: Machine['machineId']
  onSelect: (machineId: Machine['machineId']) => void
}

/** The selection follows the focus, and only the selected row is a stop of the Tab key. */
export function MachineList({ machines, selectedId, onSelect }: MachineListProps) {
  const { me } = useSession()
  return (
    <div className="machines-list" role="listbox" aria-label="Machines" onKeyDown={moveFocus}>
      {machines.map((machine) => {
        const { text, up } = listLine(machine, me.memberId)
        const isSelected = machine.machineId === selectedId
        return (
          <div
            key={machine.machineId}
            role="option"
            aria-selected={isSelected}
            tabIndex={isSelected ? 0 : -1}
            onFocus={() => onSelect(machine.machineId)}
          >
            <Icon name={up ? 'check' : 'offline'} size={16} className={up ? 'ok' : 'hush'} />
            <span className="grow">
              <span className="digits cut">{machine.name}</span>
              <span className="help cut" title={text}>
                {text}
              </span>
            </span>
          </div>
        )
      })}
    </div>
  )
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const row = document.activeElement
  const rows: Record<string, Element | null | undefined> = {
    ArrowDown: row?.nextElementSibling,
    ArrowUp: row?.previousElementSibling,
    Home: event.currentTarget.firstElementChild,
    End: event.currentTarget.lastElementChild,
  }
  const next = rows[event.key]
  if (!(next instanceof HTMLElement)) return
  event.preventDefault()
  next.focus()
}
