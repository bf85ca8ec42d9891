export type Side = 'top' | 'right' | 'bottom' | 'left'

/** Where something opens beside its trigger. It moves to the other side when there is no room. */
export interface Placement {
  side?: Side
  align?: 'start' | 'center' | 'end'
  offset?: number
  /** Stands in for the trigger: another element, or the place where one was. */
  anchor?: Element | DOMRect | null
}

const WINDOW_MARGIN = 8

export function positionerProps({ side = 'bottom', align = 'start', offset = 4, anchor }: Placement = {}) {
  return {
    className: 'floating',
    // What opens from a drawer lies inside it, and must not be cut off at the main area's edge.
    positionMethod: 'fixed' as const,
    side,
    align,
    sideOffset: offset,
    collisionPadding: WINDOW_MARGIN,
    anchor: !anchor || anchor instanceof Element ? (anchor ?? undefined) : { getBoundingClientRect: () => anchor },
  }
}
