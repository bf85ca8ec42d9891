import { api } from '@varlo/backend/api'
import { type KeyboardEvent, useState } from 'react'
import { NextDrivers } from '../../components/control/WheelControls'
import { Menu, MenuGroup, MenuItem, MenuSeparator } from '../../components/Menu'
import { fieldLeftByMouse } from '../../lib/navigation/keepWriting'
import type { InboxRow } from '../../lib/room/records'
import { useSession, useSoftZozuQuery } from '../../lib/session'
import { formatTime } from '../../lib/words/format'
import { wheelOf } from '../terminal/terminalFacts'
import { wheelRun } from './rowRules'
import { useRowSetting } from './rowSetting'
import { SNOOZE_CHOICES } from './snoozeTimes'
import type { RowMenuKind } from './useCursor'

const TITLES = { snooze: 'Snooze until', wheel: 'Hand off to' }
const ARROWS: Partial<Record<string, string>> = { j: 'ArrowDown', k: 'ArrowUp' }

/** Open for as long as it is drawn. */
export function RowMenu({ kind, row, anchor }: { kind: RowMenuKind; row: InboxRow; anchor: HTMLElement | null }) {
  const { closeMenu } = useRowSetting()
  const [fieldLeft] = useState(fieldLeftByMouse)
  // Back to a sentence that was left for its button, else to the row, or nowhere once it is snoozed: any other control
  // would keep the list's keys to itself. Not by `backToField`: this menu is gone at once, and the focus may have moved on.
  const goOn = () => fieldLeft ?? ((anchor?.isConnected && anchor.querySelector<HTMLElement>('[data-entry]')) || false)
  return (
    <Menu
      finalFocus={goOn}
      open
      onOpenChange={(open) => open || closeMenu()}
      label={TITLES[kind]}
      anchor={anchor}
      align="end"
      offset={8}
    >
      <div ref={focusFirstItem} onKeyDownCapture={rowMenuKeys}>
        <MenuGroup label={TITLES[kind]}>{kind === 'snooze' ? <Times row={row} /> : <Teammates row={row} />}</MenuGroup>
      </div>
    </Menu>
  )
}

function Times({ row }: { row: InboxRow }) {
  const { actions } = useRowSetting()
  return SNOOZE_CHOICES.map(({ label, until }) => (
    <MenuItem key={label} end={formatTime(until(Date.now()))} onClick={() => actions.snooze(row, until(Date.now()))}>
      {label}
    </MenuItem>
  ))
}

function Teammates({ row }: { row: InboxRow }) {
  const { viewer, actions, closeMenu } = useRowSetting()
  const { members } = useSession()
  const run = wheelRun(row, viewer)
  const terminal = useSoftZozuQuery(api.terminals.get, run?.terminalId ? { terminalId: run.terminalId } : 'skip')
  const machines = useSoftZozuQuery(api.machines.linked, {})
  const machine = machines?.find(({ machineId }) => machineId === terminal?.machine?.machineId)
  return (
    <>
      {run && terminal && machines && (
        <div ref={focusFirstItem}>
          <NextDrivers
            wheel={wheelOf(terminal, machine)}
            me={viewer.me}
            members={members}
            onPass={(to) => actions.handOff(run, to)}
          />
        </div>
      )}
      <MenuSeparator />
      <MenuItem onClick={closeMenu}>Cancel</MenuItem>
    </>
  )
}

/** A menu without a trigger is given the focus itself, by the kit, in a frame that may come before or after ours. */
function focusFirstItem(items: HTMLElement | null): void {
  // The next space of a sentence that was left for the menu's button would press it.
  if (fieldLeftByMouse()) return
  const focus = () => items?.querySelector<HTMLElement>('[role="menuitem"]')?.focus({ preventScroll: true })
  items?.closest('[role="menu"]')?.addEventListener('focus', focus, { once: true })
  requestAnimationFrame(focus)
}

/** J and K move as they do in the list. Left alone, they would search the items' words. */
function rowMenuKeys(event: KeyboardEvent): void {
  const key = ARROWS[event.key.toLowerCase()]
  if (!key || event.metaKey || event.ctrlKey || event.altKey) return
  event.preventDefault()
  event.stopPropagation()
  event.target.dispatchEvent(new window.KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
}
