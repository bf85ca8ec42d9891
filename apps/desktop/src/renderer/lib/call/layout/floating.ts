import { isRecord } from '@varlo/protocol/isRecord'

// Where a tile floats in the channel's column. All in pixels of that column.

const MARGIN = 12
const SNAP = 48

export const FLOAT_MIN: Size = { w: 160, h: 90 }
export const STRIP_MIN: Size = { w: 160, h: 56 }

export interface Size {
  w: number
  h: number
}

export interface Rect extends Size {
  x: number
  y: number
}

/** Measured from the nearest corner, so that a tile stays in its corner when the window changes size. */
export interface FloatPlace extends Size {
  side: 'left' | 'right'
  edge: 'top' | 'bottom'
  dx: number
  dy: number
}

/** No range is checked: a place from a larger window is clamped when it is shown. */
export function isFloat(value: unknown): value is FloatPlace {
  const { side, edge, dx, dy, w, h } = isRecord(value) ? value : {}
  return (
    (side === 'left' || side === 'right') &&
    (edge === 'top' || edge === 'bottom') &&
    [dx, dy, w, h].every(Number.isFinite)
  )
}

/** Where a saved place shows within these bounds. */
export function place({ side, edge, dx, dy, ...saved }: FloatPlace, bounds: Size, min: Size): Rect {
  const w = clamp(saved.w, min.w, Math.max(0, bounds.w - 2 * MARGIN))
  const h = clamp(saved.h, min.h, Math.max(0, bounds.h - 2 * MARGIN))
  const x = clamp(side === 'left' ? dx : bounds.w - dx - w, MARGIN, bounds.w - MARGIN - w)
  const y = clamp(edge === 'top' ? dy : bounds.h - dy - h, MARGIN, bounds.h - MARGIN - h)
  return { x, y, w, h }
}

/** The place as it is shown. A resize starts from this, or one from a larger window would jump. */
export function fit(saved: FloatPlace, bounds: Size, min: Size): FloatPlace {
  return heldFrom(saved, place(saved, bounds, min), bounds)
}

export function inside({ x, y, w, h }: Rect, bounds: Size): Rect {
  return { x: clamp(x, MARGIN, furthest(bounds.w, w)), y: clamp(y, MARGIN, furthest(bounds.h, h)), w, h }
}

/** Where a dropped tile stays. Keys move it without snapping, which would pull every step back. */
export function anchor(dropped: Rect, bounds: Size, snap = true): FloatPlace {
  const rect = inside(dropped, bounds)
  if (snap) {
    rect.x = snapped(rect.x, furthest(bounds.w, rect.w))
    rect.y = snapped(rect.y, furthest(bounds.h, rect.h))
  }
  const side = rect.x + rect.w / 2 < bounds.w / 2 ? 'left' : 'right'
  return heldFrom({ side, edge: rect.y + rect.h / 2 < bounds.h / 2 ? 'top' : 'bottom' }, rect, bounds)
}

/** The corner that the tile is held from stays, and the opposite one follows the pointer. */
export function resize(from: FloatPlace, byX: number, byY: number, bounds: Size, min: Size): FloatPlace {
  const w = Math.min(from.w + (from.side === 'left' ? byX : -byX), bounds.w - from.dx - MARGIN)
  const h = Math.min(from.h + (from.edge === 'top' ? byY : -byY), bounds.h - from.dy - MARGIN)
  return { ...from, w: Math.max(w, min.w), h: Math.max(h, min.h) }
}

function heldFrom({ side, edge }: Pick<FloatPlace, 'side' | 'edge'>, { x, y, w, h }: Rect, bounds: Size): FloatPlace {
  return { side, edge, dx: side === 'left' ? x : bounds.w - x - w, dy: edge === 'top' ? y : bounds.h - y - h, w, h }
}

function furthest(room: number, size: number): number {
  return Math.max(MARGIN, room - MARGIN - size)
}

function snapped(at: number, last: number): number {
  if (at - MARGIN < SNAP) return MARGIN
  return last - at < SNAP ? last : at
}

/** Where the two cross, the upper one wins. */
function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(Math.max(value, lowest), highest)
}
