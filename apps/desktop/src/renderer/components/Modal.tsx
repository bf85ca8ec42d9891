import { Dialog as Base } from '@base-ui/react/dialog'
import { type FormEvent, type MouseEvent, type ReactNode, useRef, useState } from 'react'
import { type FocusTarget, useReturnFocus } from './useReturnFocus'
import './Modal.css'

const SAME_PLACE_PX = 12
const REPEATING_MS = 1000

interface ModalProps extends Omit<Base.Popup.Props, 'initialFocus' | 'finalFocus' | 'onSubmit'> {
  /** Puts a form around the box: a form itself may not be a dialog. */
  isForm?: boolean
  onSubmit?: (event: FormEvent) => void
  onClose: () => void
  /** A press beside it closes nothing. */
  staysOpen?: boolean
  returnFocus?: FocusTarget
  /** Chooses what gets the focus first; by default the box itself. */
  firstFocus?: (box: HTMLElement) => HTMLElement
}

/** A box over the dimmed page, with no look of its own. It is open for as long as it is drawn. */
export function Modal({ onClose, staysOpen, returnFocus, firstFocus, isForm, onSubmit, ...popup }: ModalProps) {
  const box = useRef<HTMLDivElement>(null)
  useReturnFocus(returnFocus)
  const [markFollower] = useState(followerMark)
  const lastPressed = useRef<{ x: number; y: number; closesFrom?: number }>(undefined)

  function closeOnPageDown(event: MouseEvent) {
    const { clientX: x, clientY: y, target } = event
    if (target instanceof Node && box.current?.contains(target)) lastPressed.current = { x, y }
    if (target !== event.currentTarget || event.defaultPrevented) return
    // Else the press would take away the focus that closing gives back.
    event.preventDefault()
    if (!staysOpen && !repeatsPress(x, y)) onClose()
  }

  /**
   * A box that gets smaller leaves the page where its button was. Who presses there again means the button, however long
   * its work took. Who still does so a moment later means the page.
   */
  function repeatsPress(x: number, y: number): boolean {
    const last = lastPressed.current
    if (!last || Math.hypot(x - last.x, y - last.y) > SAME_PLACE_PX) return false
    last.closesFrom ??= performance.now() + REPEATING_MS
    return performance.now() < last.closesFrom
  }

  return (
    <OpenWhileDrawn onClose={onClose}>
      <Base.Portal>
        <Base.Viewport
          ref={markFollower}
          className="modal"
          data-overlay
          onMouseDown={closeOnPageDown}
          render={isForm ? <form /> : undefined}
          onSubmit={onSubmit}
        >
          <Base.Popup
            {...popup}
            ref={box}
            initialFocus={() => box.current && (firstFocus?.(box.current) ?? box.current)}
            finalFocus={false}
          />
        </Base.Viewport>
      </Base.Portal>
    </OpenWhileDrawn>
  )
}

/** Hands each close that the kit would make by itself to the owner, who closes by no longer drawing. */
export function OpenWhileDrawn({
  onClose,
  modal,
  children,
}: Pick<Base.Root.Props, 'modal'> & { onClose: () => void; children: ReactNode }) {
  const lastCause = useRef<Event>(undefined)

  function requestClose(_open: boolean, details: Base.Root.ChangeEventDetails) {
    details.cancel()
    // The kit hears one Escape twice: on the box and on the document.
    if (details.event === lastCause.current) return
    lastCause.current = details.event
    onClose()
  }

  return (
    <Base.Root open modal={modal} onOpenChange={requestClose} disablePointerDismissal>
      {children}
    </Base.Root>
  )
}

/** A box that takes the place of another finds the page dimmed already. To fade in again would be a flash. */
function followerMark(): (layer: HTMLElement | null) => void {
  const topmost = [...document.querySelectorAll('.modal')].at(-1)
  return (layer) => {
    layer?.toggleAttribute('data-follows', topmost?.isConnected === false)
  }
}
