/** What it takes to paint a picture: its bytes tell nothing, since a single colour packs to almost none. */
export interface Points {
  width: number
  height: number
}

const MEGA = 1_000_000
/** About what a list shows on a fine display. */
const MAX_SHOWN = MEGA
/** A smaller copy of a moving picture would stand still. */
const MAX_MOVING = 4 * MEGA
const MAX_SHRUNK = 50 * MEGA
const MAX_FOREIGN = 16 * MEGA

// Lists show a picture whole within 400 by 200 px, or fill 144 by 120 px with it: twice that for fine displays.
const WHOLE = { width: 800, height: 400 }
const FILLED = { width: 288, height: 240 }

export function isCheap({ width, height }: Points, { moves = false } = {}): boolean {
  return width * height <= (moves ? MAX_MOVING : MAX_SHOWN)
}

export function isTooLarge({ width, height }: Points): boolean {
  return width * height > MAX_SHRUNK
}

/** For one that can't be made smaller. */
export function isTooLargeAsItIs({ width, height }: Points): boolean {
  return width * height > MAX_FOREIGN
}

export function shrunk({ width, height }: Points): Points {
  const whole = Math.min(WHOLE.width / width, WHOLE.height / height)
  const filled = Math.max(FILLED.width / width, FILLED.height / height)
  const scale = Math.min(1, Math.max(whole, filled), Math.sqrt(MAX_SHOWN / (width * height)))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}
