import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  type RefObject,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { IconButton } from '../../../components/IconButton'
import {
  anchor,
  type FloatPlace,
  fit,
  inside,
  place,
  type Rect,
  resize,
  type Size,
} from '../../../lib/call/layout/floating'
import { arrow, DRAG_START_PX, follow, isTilePress } from './follow'

const UNDOCKED_WIDTH_PX = 520

interface FloatingProps {
  /** Null until it was moved: it then stands where its CSS puts it. */
  value: FloatPlace | null
  onChange: (place: FloatPlace) => void
  min: Size
  /** Until it is moved it sits in the column's flow. */
  docked?: boolean
  kind: 'screen' | 'strip'
  moveLabel: string
  resizeLabel: string
  region?: string
  children: ReactNode
}

/** A tile that is moved and resized inside its parent. Its place is saved once, at the drop. */
export function Floating({
  value,
  onChange,
  min,
  docked,
  kind,
  moveLabel,
  resizeLabel,
  region,
  children,
}: FloatingProps) {
  const tile = useRef<HTMLElement>(null)
  const bounds = useColumnBounds(tile)
  const [live, setLive] = useState<Rect>()
  const shown = live ?? (value && bounds ? place(value, bounds, min) : undefined)
  const isDocked = docked && !shown
  const resizeStart = (within: Size) => (value ? fit(value, within, min) : anchor(measure(tile.current), within, false))

  function drag(
    event: PointerEvent,
    thresholdPx: number,
    start: FloatPlace,
    step: (dx: number, dy: number) => [Rect, FloatPlace],
  ) {
    let outcome = start
    follow(event, {
      thresholdPx,
      onMove(dx, dy) {
        const [rect, dropped] = step(dx, dy)
        outcome = dropped
        setLive(rect)
      },
      onEnd(isDropped) {
        setLive(undefined)
        if (isDropped) onChange(outcome)
      },
    })
  }

  function startMove(event: PointerEvent, thresholdPx: number) {
    if (event.button !== 0 || !bounds) return
    const start = measure(tile.current)
    if (isDocked) start.w = Math.min(start.w, undockedWidth(tile.current))
    drag(event, thresholdPx, anchor(start, bounds), (dx, dy) => {
      const rect = inside({ ...start, x: start.x + dx, y: start.y + dy }, bounds)
      return [rect, anchor(rect, bounds)]
    })
  }

  function startResize(event: PointerEvent) {
    if (event.button !== 0 || !bounds) return
    const start = resizeStart(bounds)
    drag(event, 0, start, (dx, dy) => {
      const resized = resize(start, dx, dy, bounds, min)
      return [place(resized, bounds, min), resized]
    })
  }

  function moveByKey(event: KeyboardEvent) {
    const step = arrow(event)
    const rect = shown ?? measure(tile.current)
    if (step && bounds) onChange(anchor({ ...rect, x: rect.x + step.x, y: rect.y + step.y }, bounds, false))
  }

  function resizeByKey(event: KeyboardEvent) {
    const step = arrow(event)
    if (step && bounds) onChange(resize(resizeStart(bounds), step.x, step.y, bounds, min))
  }

  return (
    <section
      ref={tile}
      className="stage-float"
      data-beside-writing
      aria-label={region}
      data-kind={kind}
      data-side={value?.side ?? 'right'}
      data-edge={value?.edge ?? 'bottom'}
      data-placed={shown && ''}
      data-docked={isDocked || undefined}
      data-moving={live && ''}
      style={
        shown && {
          left: Math.round(shown.x),
          top: Math.round(shown.y),
          width: Math.round(shown.w),
          height: Math.round(shown.h),
        }
      }
      onPointerDown={(event) => isTilePress(event) && startMove(event, DRAG_START_PX)}
    >
      <IconButton
        small
        icon="grip"
        label={moveLabel}
        className="stage-grip"
        onPointerDown={(event) => startMove(event, 0)}
        onKeyDown={moveByKey}
      />
      {children}
      {!isDocked && (
        <IconButton
          small
          icon="chevron-left"
          label={resizeLabel}
          className="stage-resize"
          onPointerDown={startResize}
          onKeyDown={resizeByKey}
        />
      )}
    </section>
  )
}

/** The same object for as long as the column keeps its size. */
function useColumnBounds(tile: RefObject<HTMLElement | null>): Size | undefined {
  const [bounds, setBounds] = useState<Size>()
  useLayoutEffect(() => {
    const column = tile.current?.parentElement
    if (!column) return
    const read = () => {
      const { clientWidth: w, clientHeight: h } = column
      setBounds((before) => (before?.w === w && before.h === h ? before : w > 0 && h > 0 ? { w, h } : undefined))
    }
    read()
    const sizes = new ResizeObserver(read)
    sizes.observe(column)
    return () => sizes.disconnect()
  }, [tile])
  return bounds
}

function measure(tile: HTMLElement | null): Rect {
  const [own = new DOMRect(), column = own] = [tile, tile?.parentElement].map((element) =>
    element?.getBoundingClientRect(),
  )
  return { x: own.x - column.x, y: own.y - column.y, w: own.width, h: own.height }
}

/** What its content needs: docked, it is as wide as the column. */
function undockedWidth(tile: HTMLElement | null): number {
  if (!tile) return UNDOCKED_WIDTH_PX
  const { columnGap, paddingLeft, paddingRight } = getComputedStyle(tile)
  const content = [...tile.children].reduce((sum, child) => sum + child.scrollWidth, 0)
  const gaps = (Number.parseFloat(columnGap) || 0) * (tile.children.length - 1)
  return Math.min(
    Math.ceil(content + gaps + Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight)),
    UNDOCKED_WIDTH_PX,
  )
}
