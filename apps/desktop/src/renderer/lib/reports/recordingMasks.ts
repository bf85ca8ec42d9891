// A recording keeps the window's layout and nothing that it says.

/** The class of an element that stays out of recordings, with all that it holds. */
export const NO_CAPTURE = 'ph-no-capture'

/** Recorded as empty boxes. */
export const REPLAY_BLOCK = `.${NO_CAPTURE}, iframe, canvas, video, .xterm`

const LAYOUT_ATTRIBUTES = [
  ...['class', 'role', 'type', 'tabindex', 'disabled', 'hidden', 'width', 'height'],
  ...['aria-hidden', 'aria-pressed', 'aria-current', 'aria-expanded', 'aria-selected', 'aria-checked'],
  ...['viewBox', 'fill', 'stroke', 'stroke-width', 'stroke-linecap', 'stroke-linejoin'],
  ...['d', 'cx', 'cy', 'r', 'x', 'y', 'rx', 'ry', 'points', 'xmlns'],
]

export function maskAttribute(name: string, value: string): string {
  const isLayout = name === 'style' ? !/url\s*\(/i.test(value) : LAYOUT_ATTRIBUTES.includes(name)
  return isLayout ? value : ''
}

export function maskText(text: string): string {
  return text.replace(/\S/gu, '*')
}
