import { cutWhole } from '@varlo/protocol/cutWhole'
import type { CommentPin } from '../../../lib/room/records'

const MAX_LABEL_QUOTE = 60

export interface NumberedPin {
  commentId: string
  n: number
  pin: CommentPin
}

/** What every viewer takes besides its file. It draws only the pins of its own kind. */
export interface ViewerPins {
  pins: NumberedPin[]
  selected: string | undefined
  /** The pin of a comment that isn't sent yet. */
  draft: CommentPin | undefined
  /** The next click places a pin. */
  placing: boolean
  onPlace: (pin: CommentPin) => void
  onSelect: (commentId: string) => void
}

export function pinLabel(pin: CommentPin): string {
  switch (pin.kind) {
    case 'file':
      return 'On the file'
    case 'page':
      return `Page ${pin.page}`
    case 'spot':
      return 'On the image'
    case 'point':
      return 'On the canvas'
    case 'text':
      return `“${pin.quote.length > MAX_LABEL_QUOTE ? `${cutWhole(pin.quote, MAX_LABEL_QUOTE - 3)}…` : pin.quote}”`
  }
}

/** Glides only to what is near: on a long way the heights between are guesses, and it would stop short. */
export function bringIntoSight(element: Element | null | undefined, block: ScrollLogicalPosition): void {
  const isFar = Math.abs(element?.getBoundingClientRect().top ?? 0) > 2 * innerHeight
  const isStill = isFar || matchMedia('(prefers-reduced-motion: reduce)').matches
  element?.scrollIntoView({ block, behavior: isStill ? 'instant' : 'smooth' })
}
