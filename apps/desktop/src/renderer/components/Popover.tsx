import { Popover as Base } from '@base-ui/react/popover'
import type { FocusEvent, ReactElement } from 'react'
import { classes } from './classes'
import { onceForDoubleClicks } from './doubleClick'
import { type Placement, positionerProps } from './placement'
import './Menu.css'

interface PopoverProps
  extends Placement,
    Pick<Base.Root.Props, 'open' | 'onOpenChange'>,
    Omit<Base.Popup.Props, 'className'> {
  /** The button that opens it. Without one, give `open` and `anchor`. */
  trigger?: ReactElement
  label: string
  className?: string
}

/** A small panel beside a button. `onOpenChange` is told why it would close, and may refuse. */
export function Popover({
  trigger,
  open,
  onOpenChange,
  label,
  side,
  align,
  offset,
  anchor,
  className,
  ...popup
}: PopoverProps) {
  return (
    <Base.Root open={open} onOpenChange={onceForDoubleClicks(onOpenChange)}>
      {trigger && <Base.Trigger render={trigger} />}
      <Base.Portal>
        <Base.Positioner
          {...positionerProps({ side, align, offset, anchor })}
          onFocus={trigger ? undefined : keepFocusInside}
        >
          <Base.Popup
            {...popup}
            className={classes('popover', className)}
            aria-label={label}
            data-slot="popover-content"
          />
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}

/** Without a trigger to go on from, Tab would lead from either end into what lies under the open panel. */
function keepFocusInside({ target, currentTarget }: FocusEvent<HTMLElement>) {
  if (target.hasAttribute('data-base-ui-focus-guard')) currentTarget.querySelector<HTMLElement>('.popover')?.focus()
}
