import { type PointerEvent, useLayoutEffect, useRef, useState } from 'react'
import { moveTo, ordered } from '../../../lib/call/layout/cameraOrder'
import { callLayout, moveCamera, updateCallLayout, useCallLayout } from '../../../lib/call/layout/stageLayout'
import { fieldLeftByMouse } from '../../../lib/navigation/keepWriting'
import { DRAG_START_PX, follow, isTilePress } from './follow'

export interface CameraOrder {
  /** As shown now: a dragged camera takes its place at once. */
  order: string[]
  draggedId: string | undefined
  press(id: string, event: PointerEvent<HTMLElement>): void
  step(id: string, by: -1 | 1): void
}

/** Takes the members whose cameras can move. Each of their tiles carries its id as `data-camera`. */
export function useCameraOrder(ids: string[]): CameraOrder {
  const saved = useCallLayout().order
  const [drag, setDrag] = useState<{ id: string; index: number }>()
  const order = (drag ? moveTo(ids, saved, drag.id, drag.index) : ordered(ids, saved)).filter((id) => ids.includes(id))
  /** Nothing once the stage has gone: a drag that outlasts it saves nothing. */
  const shown = useRef<string[]>(undefined)
  const focusMoved = useRef<string>(undefined)

  useLayoutEffect(() => {
    shown.current = order
    if (focusMoved.current)
      document.querySelector<HTMLElement>(`[data-camera="${focusMoved.current}"] > .stage-grip`)?.focus()
    focusMoved.current = undefined
    return () => {
      shown.current = undefined
    }
  })

  function press(id: string, event: PointerEvent<HTMLElement>) {
    const container = event.currentTarget.parentElement
    const isOnHandle = event.button === 0 && event.target instanceof Element && event.target.closest('.stage-grip')
    if (!container || !(isOnHandle || isTilePress(event))) return
    // A floating strip around the tile stays where it is.
    event.stopPropagation()
    let index = order.indexOf(id)
    follow(event, {
      thresholdPx: DRAG_START_PX,
      onMove(_dx, _dy, pointer) {
        const hovered = shown.current?.indexOf(nearestCamera(container, pointer)) ?? -1
        if (hovered >= 0) index = hovered
        setDrag((before) => (before?.index === index ? before : { id, index }))
      },
      onEnd(isDropped) {
        if (isDropped && shown.current)
          updateCallLayout({ order: moveTo(shown.current, callLayout().order, id, index) })
        setDrag(undefined)
      },
    })
  }

  function step(id: string, by: -1 | 1) {
    // Whoever chose it in the menu while they wrote goes on there.
    if (!fieldLeftByMouse()) focusMoved.current = id
    moveCamera(ids, id, by)
  }

  return { order, draggedId: drag?.id, press, step }
}

function nearestCamera(container: HTMLElement, { clientX, clientY }: MouseEvent): string {
  const tiles = [...container.querySelectorAll<HTMLElement>(':scope > [data-camera]')].map((tile) => {
    const { x, y, width, height } = tile.getBoundingClientRect()
    return { id: tile.dataset.camera, distance: Math.hypot(x + width / 2 - clientX, y + height / 2 - clientY) }
  })
  return tiles.sort((one, other) => one.distance - other.distance)[0]?.id ?? ''
}
