import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef } from 'react'
import { classes } from '../../../components/classes'
import type { CommentPin } from '../../../lib/room/records'
import type { ViewerPins } from './viewerPins'

type Unit = '%' | 'px'

export interface Point {
  x: number
  y: number
}

interface PinMarkerProps extends Point {
  label: string
  unit: Unit
  selected?: boolean
  draft?: boolean
  onClick?: () => void
}

interface PinsProps extends ViewerPins {
  label: string
  className: string
  unit: Unit
  /** Where a pin stands, as fractions or in pixels. Nothing for one that isn't drawn here. */
  locate: (pin: CommentPin) => Point | undefined
  /** The pin at a point of the page. */
  pinAt: (point: Point, surface: DOMRect) => CommentPin | undefined
  children?: ReactNode
}

/** A surface with the markers of its comments, on which a click or a key places a new one. */
export function Pins({ label, className, unit, locate, pinAt, children, ...viewerPins }: PinsProps) {
  const { pins, selected, draft, placing, onPlace, onSelect } = viewerPins
  const surface = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (placing) surface.current?.focus({ preventScroll: true })
  }, [placing])

  function place(box: DOMRect, point = { x: box.left + box.width / 2, y: box.top + box.height / 2 }) {
    const pin = placing && pinAt(point, box)
    if (pin) onPlace(pin)
  }

  function click({ currentTarget, clientX: x, clientY: y }: MouseEvent) {
    place(currentTarget.getBoundingClientRect(), { x, y })
  }

  function press(event: KeyboardEvent) {
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return
    event.preventDefault()
    place(event.currentTarget.getBoundingClientRect())
  }

  function marker(pin: CommentPin, props: Omit<PinMarkerProps, 'x' | 'y' | 'unit'>, key?: string) {
    const at = locate(pin)
    const scale = unit === '%' ? 100 : 1
    return at && <PinMarker key={key} {...props} x={at.x * scale} y={at.y * scale} unit={unit} />
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset is for the fields of a form
    <div
      ref={surface}
      role="group"
      aria-label={label}
      className={classes('pins', className)}
      data-placing={placing || undefined}
      tabIndex={placing ? 0 : undefined}
      onClick={click}
      onKeyDown={press}
    >
      {children}
      {pins.map(({ commentId, n, pin }) =>
        marker(
          pin,
          { label: String(n), selected: commentId === selected, onClick: () => onSelect(commentId) },
          commentId,
        ),
      )}
      {draft && marker(draft, { label: '+', draft: true })}
    </div>
  )
}

function PinMarker({ label, x, y, unit, selected = false, draft, onClick }: PinMarkerProps) {
  function press(event: MouseEvent) {
    event.stopPropagation()
    onClick?.()
  }
  return (
    <button
      type="button"
      className="pin-marker"
      style={{ left: x + unit, top: y + unit }}
      aria-label={draft ? 'New comment' : `Comment ${label}`}
      aria-pressed={selected}
      data-draft={draft || undefined}
      tabIndex={draft ? -1 : undefined}
      onClick={press}
    >
      {label}
    </button>
  )
}
