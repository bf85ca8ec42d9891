import { Dialog as Base } from '@base-ui/react/dialog'
import { type ComponentProps, type ReactNode, useRef, useState } from 'react'
import { classes } from './classes'
import { OpenWhileDrawn } from './Modal'
import { useReturnFocus } from './useReturnFocus'
import './Drawer.css'

interface DrawerProps {
  label: string
  onClose: () => void
  /** A ruled `TitleRow`, then a `DrawerBody`. */
  children: ReactNode
}

/** A modal panel, with its veil, at the right of the nearest positioned element. Open for as long as it is drawn. */
export function Drawer({ label, onClose, children }: DrawerProps) {
  const [place, setPlace] = useState<HTMLElement | null>(null)
  const panel = useRef<HTMLDivElement>(null)
  useReturnFocus()
  return (
    <div className="drawer-place" ref={setPlace}>
      {place && (
        // What the veil leaves uncovered, the sidebar, still takes the pointer.
        <OpenWhileDrawn modal="trap-focus" onClose={onClose}>
          <Base.Portal container={place}>
            {/* A second click is the rest of the double-click that opened it. */}
            <Base.Backdrop className="veil" forceRender onClick={({ detail }) => detail < 2 && onClose()} />
            <Base.Popup ref={panel} className="drawer" aria-label={label} initialFocus={panel} finalFocus={false}>
              {children}
            </Base.Popup>
          </Base.Portal>
        </OpenWhileDrawn>
      )}
    </div>
  )
}

export function DrawerBody({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={classes('drawer-body', className)} />
}
