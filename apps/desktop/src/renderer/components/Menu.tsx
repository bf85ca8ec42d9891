import { ContextMenu as BaseContextMenu } from '@base-ui/react/context-menu'
import { Menu as Base } from '@base-ui/react/menu'
import {
  createContext,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  useContext,
  useEffect,
  useId,
  useRef,
  useState,
} from 'react'
import { fieldLeftByMouse } from '../lib/navigation/keepWriting'
import { classes } from './classes'
import { onceForDoubleClicks } from './doubleClick'
import { Icon, type IconName } from './Icon'
import type { OneOfProps } from './option'
import { type Placement, positionerProps } from './placement'
import { Tip } from './Tip'
import './Menu.css'

interface MenuProps extends Placement, Pick<Base.Root.Props, 'open' | 'onOpenChange' | 'onOpenChangeComplete'> {
  /** What takes the focus once it has closed: true for the trigger or the text field that was left, false for nothing. */
  finalFocus?: () => HTMLElement | boolean | null
  /** The button that opens it. Without one, give `open`, `anchor` and `label`. */
  trigger?: ReactElement
  label?: string
  className?: string
  children: ReactNode
}

interface MenuItemProps {
  icon?: IconName
  /** Stands at the row's right end, such as a key or a time. */
  end?: ReactNode
  hint?: string
  /** Goes last, after a separator. */
  danger?: boolean
  disabled?: boolean
  onClick: (event: MouseEvent) => void
  children: ReactNode
}

export function Menu({
  trigger,
  open,
  onOpenChange,
  onOpenChangeComplete,
  finalFocus,
  label,
  className,
  children,
  ...placement
}: MenuProps) {
  return (
    <Base.Root
      open={open}
      onOpenChange={onceForDoubleClicks(onOpenChange)}
      onOpenChangeComplete={onOpenChangeComplete}
      modal={false}
    >
      {trigger && <Base.Trigger render={trigger} />}
      <Base.Portal>
        <Base.Positioner {...positionerProps(placement)}>
          <MenuPopup label={label} className={className} finalFocus={finalFocus}>
            {children}
          </MenuPopup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}

/** Opens on a right-click of `trigger`, and on the menu key or Shift+F10 while it has the focus. */
export function ContextMenu({
  trigger,
  label,
  children,
}: {
  trigger: ReactElement
  label: string
  children: ReactNode
}) {
  return (
    <BaseContextMenu.Root>
      <BaseContextMenu.Trigger render={trigger} />
      <Base.Portal>
        <Base.Positioner className="floating" collisionPadding={8}>
          <MenuPopup label={label}>{children}</MenuPopup>
        </Base.Positioner>
      </Base.Portal>
    </BaseContextMenu.Root>
  )
}

export function MenuItem({ icon, end, hint, danger, disabled, onClick, children }: MenuItemProps) {
  const item = (
    <Base.Item className="menu-item" data-danger={danger || undefined} disabled={disabled} onClick={onClick}>
      {icon && <Icon name={icon} size={16} />}
      <span className="menu-words">{children}</span>
      {end && <span className="small hush">{end}</span>}
    </Base.Item>
  )
  return hint ? (
    <Tip label={hint} side="right">
      {item}
    </Tip>
  ) : (
    item
  )
}

/** Rows of which the current one has a tick. */
export function MenuChoice<Value extends string>({ value, options, onChange, disabled }: OneOfProps<Value>) {
  return (
    <Base.RadioGroup value={value ?? null} onValueChange={(next) => onChange(next)} disabled={disabled}>
      {options.map((option) => (
        <Base.RadioItem
          key={option.value}
          className="menu-item"
          value={option.value}
          disabled={option.disabled}
          closeOnClick
        >
          {option.icon && <Icon name={option.icon} size={16} />}
          <span className="menu-words">{option.label}</span>
          <Base.RadioItemIndicator>
            <Icon name="tick" />
          </Base.RadioItemIndicator>
        </Base.RadioItem>
      ))}
    </Base.RadioGroup>
  )
}

/** A row that is on or off. The menu stays open. */
export function MenuCheck({
  checked,
  onChange,
  children,
}: {
  checked: boolean
  onChange: (checked: boolean) => void
  children: ReactNode
}) {
  return (
    <Base.CheckboxItem className="menu-item" checked={checked} onCheckedChange={(next) => onChange(next)}>
      <span className="menu-words">{children}</span>
      <Base.CheckboxItemIndicator>
        <Icon name="tick" />
      </Base.CheckboxItemIndicator>
    </Base.CheckboxItem>
  )
}

/** A row with `words` that opens a further menu, named `label`, beside it. */
export function Submenu({
  icon,
  words,
  end,
  label,
  children,
}: Pick<MenuItemProps, 'icon' | 'end' | 'children'> & { words: string; label: string }) {
  return (
    <Base.SubmenuRoot>
      <Base.SubmenuTrigger className="menu-item">
        {icon && <Icon name={icon} size={16} />}
        <span className="menu-words">{words}</span>
        {end && <span className="small hush">{end}</span>}
        <Icon name="chevron" className="hush" />
      </Base.SubmenuTrigger>
      <Base.Portal>
        <Base.Positioner {...positionerProps({ side: 'right' })}>
          <MenuPopup label={label}>{children}</MenuPopup>
        </Base.Positioner>
      </Base.Portal>
    </Base.SubmenuRoot>
  )
}

export function MenuGroup({ label, children }: { label: ReactNode; children: ReactNode }) {
  return (
    <Base.Group>
      <Base.GroupLabel className="menu-label">{label}</Base.GroupLabel>
      {children}
    </Base.Group>
  )
}

export function MenuSeparator() {
  return <hr className="menu-line" />
}

function MenuPopup({
  label,
  className,
  children,
  finalFocus = () => true,
}: Pick<MenuProps, 'label' | 'className' | 'children' | 'finalFocus'>) {
  // The kit names a menu after its trigger, which would win over the label.
  const naming = label ? { 'aria-label': label, 'aria-labelledby': undefined } : {}
  const parentId = useContext(MenuId)
  const ownId = useId()
  const menuId = parentId ?? ownId
  const hasFocusMovedOn = useFocusMovedOn(menuId)
  const [fieldLeft] = useState(fieldLeftByMouse)

  function passFocusOn() {
    if (hasFocusMovedOn()) return false
    const heir = finalFocus() ?? true
    return heir === true && fieldLeft?.isConnected ? fieldLeft : heir
  }

  return (
    <MenuId value={menuId}>
      <Base.Popup
        {...naming}
        finalFocus={parentId ? undefined : passFocusOn}
        className={classes('menu', className)}
        data-slot="menu-content"
        data-menu={menuId}
      >
        {children}
      </Base.Popup>
    </MenuId>
  )
}

/** The menu that this is inside: one with its submenus has one id. */
const MenuId = createContext<string | undefined>(undefined)

/**
 * A menu closes with a fade, and meanwhile the person may have pressed something else. Where the focus is by the end
 * doesn't tell: that button may be gone by then.
 */
function useFocusMovedOn(menuId: string): () => boolean {
  const hasMovedOn = useRef(false)
  useEffect(() => {
    const follow = ({ target }: FocusEvent) => {
      const menu = target instanceof Element ? target.closest('[data-menu]') : null
      hasMovedOn.current = menu?.getAttribute('data-menu') !== menuId
    }
    document.addEventListener('focusin', follow)
    return () => document.removeEventListener('focusin', follow)
  }, [menuId])
  return () => hasMovedOn.current
}
