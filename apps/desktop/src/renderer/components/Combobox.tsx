import { Combobox as Base } from '@base-ui/react/combobox'
import { type KeyboardEvent, type ReactNode, useState } from 'react'
import { type Naming, useFieldNaming } from './Field'
import { Icon } from './Icon'
import { Input } from './Input'
import type { Option } from './option'
import { positionerProps } from './placement'
import './Menu.css'

interface ComboboxOption extends Option {
  note?: string
}

interface ComboboxProps extends Naming {
  text: string
  onTextChange: (text: string) => void
  /** What matches the text: the list doesn't filter. */
  options: readonly ComboboxOption[]
  onPick: (value: string) => void
  onOpenChange?: (isOpen: boolean) => void
  listLabel: string
  placeholder?: string
  /** Shown in place of an empty list. Without it an empty list stays shut. */
  empty?: ReactNode
}

/** A search field with a list to pick from. The caller shows what was picked. */
export function Combobox({
  text,
  onTextChange,
  options,
  onPick,
  onOpenChange,
  listLabel,
  empty,
  ...rest
}: ComboboxProps) {
  const [isOpen, setOpen] = useState(false)

  function changeOpen(next: boolean) {
    setOpen(next)
    onOpenChange?.(next)
  }

  function pick(value: string | null) {
    if (value === null) return
    onPick(value)
    onTextChange('')
  }

  function clearOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape' || text === '') return
    event.stopPropagation()
    onTextChange('')
  }

  return (
    <Base.Root<string>
      items={options.map((option) => option.value)}
      filter={null}
      autoHighlight
      value={null}
      onValueChange={pick}
      inputValue={text}
      onInputValueChange={(next, { reason }) => reason === 'input-change' && onTextChange(next)}
      open={isOpen && (options.length > 0 || Boolean(empty))}
      onOpenChange={changeOpen}
    >
      <Base.Input
        {...useFieldNaming(rest)}
        render={<Input icon="search" />}
        onFocus={() => changeOpen(true)}
        onKeyDownCapture={clearOnEscape}
      />
      <Base.Portal>
        <Base.Positioner {...positionerProps()}>
          <Base.Popup className="menu" data-slot="combobox-content">
            <Base.Empty className="menu-empty">{empty}</Base.Empty>
            <Base.List aria-label={listLabel}>
              {options.map(({ value, label, icon, note, disabled }) => (
                <Base.Item key={value} value={value} disabled={disabled} className="menu-item">
                  {icon && <Icon name={icon} />}
                  <span className="grow cut">{label}</span>
                  {note && <span className="small hush">{note}</span>}
                </Base.Item>
              ))}
            </Base.List>
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}
