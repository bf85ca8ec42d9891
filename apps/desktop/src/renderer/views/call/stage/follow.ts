import type { KeyboardEvent, PointerEvent as ReactPointerEvent } from 'react'

/** How far a press travels before it is a drag, so that a click stays a click. */
export const DRAG_START_PX = 4
const STEP_PX = 16
const BIG_STEP_PX = 64
const OWN_PRESS = 'button, a, input, select, [role="slider"], [role="radio"], [role="combobox"]'

const DIRECTIONS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
}

interface Following {
  thresholdPx: number
  onMove(dx: number, dy: number, event: PointerEvent): void
  /** Only for a press that became a drag. */
  onEnd(isDropped: boolean): void
}

/** On the whole window: the pressed element may move elsewhere in the page meanwhile. */
export function follow(
  { pointerId, clientX, clientY }: ReactPointerEvent,
  { thresholdPx, onMove, onEnd }: Following,
): void {
  const life = new AbortController()
  let hasStarted = thresholdPx === 0
  const listen = (type: 'pointermove' | 'pointerup' | 'pointercancel', listener: (event: PointerEvent) => void) =>
    window.addEventListener(type, (event) => event.pointerId === pointerId && listener(event), { signal: life.signal })

  function end({ type }: PointerEvent) {
    life.abort()
    if (hasStarted) onEnd(type === 'pointerup')
  }

  listen('pointermove', (event) => {
    const [dx, dy] = [event.clientX - clientX, event.clientY - clientY]
    hasStarted ||= Math.hypot(dx, dy) >= thresholdPx
    if (!hasStarted) return
    event.preventDefault()
    onMove(dx, dy, event)
  })
  listen('pointerup', end)
  listen('pointercancel', end)
}

/** Not one on a control inside the tile, nor in a menu of the tile's, whose events come up through its portal. */
export function isTilePress({ button, target, currentTarget }: ReactPointerEvent): boolean {
  return button === 0 && target instanceof Element && currentTarget.contains(target) && !target.closest(OWN_PRESS)
}

/** Uses the key up when it is an arrow. */
export function arrow(event: KeyboardEvent): { x: number; y: number } | undefined {
  const direction = DIRECTIONS[event.key]
  if (!direction) return undefined
  event.preventDefault()
  const size = event.shiftKey ? BIG_STEP_PX : STEP_PX
  return { x: direction[0] * size, y: direction[1] * size }
}
