import { Tooltip } from '@base-ui/react/tooltip'
import { type PointerEvent, type ReactElement, type ReactNode, useEffect, useRef, useState } from 'react'
import { positionerProps, type Side } from './placement'
import './Tip.css'

const DELAY_MS = 500

interface TipProps {
  label?: string
  side?: Side
  disabled?: boolean
  children: ReactElement<{ 'aria-label'?: string; children?: ReactNode }>
}

/** Other properties go on to the child, so a hinted control can be a menu's trigger. */
export function Tip({ label, side, disabled = false, children, ...rest }: TipProps) {
  const [isOpen, setOpen] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const cancelOpening = () => clearTimeout(timer.current)
  useEffect(() => () => clearTimeout(timer.current), [])

  function openSoon() {
    cancelOpening()
    timer.current = setTimeout(() => setOpen(true), DELAY_MS)
  }

  // React keeps mouse events from a disabled button, whose hint often says why it is disabled.
  function openIfDisabled(event: PointerEvent) {
    if (label && event.currentTarget.matches(':disabled')) openSoon()
  }

  function change(open: boolean, details: Tooltip.Root.ChangeEventDetails) {
    cancelOpening()
    // A hint must not use up the Escape that was meant for the dialog around it.
    if (details.reason === 'escape-key') details.allowPropagation()
    // The kit waits only for the pointer. Tabbing along a row of buttons would flash every hint.
    if (open && details.reason === 'trigger-focus') openSoon()
    else setOpen(open)
  }

  const ownName = children.props['aria-label'] ?? children.props.children
  const isOff = disabled || !label
  return (
    <Tooltip.Root open={isOpen && !isOff} onOpenChange={change} disabled={isOff} disableHoverablePopup>
      <Tooltip.Trigger
        {...rest}
        render={children}
        delay={DELAY_MS}
        aria-description={isOff || ownName === label ? undefined : label}
        onPointerOverCapture={openIfDisabled}
        onPointerOutCapture={cancelOpening}
        onBlurCapture={cancelOpening}
        onClickCapture={cancelOpening}
      />
      <Tooltip.Portal>
        <Tooltip.Positioner {...positionerProps({ side, align: 'center', offset: 6 })} className="hint-place">
          <Tooltip.Popup className="hint" role="tooltip">
            {label}
          </Tooltip.Popup>
        </Tooltip.Positioner>
      </Tooltip.Portal>
    </Tooltip.Root>
  )
}
