import type { Figure } from './figure'
import { clamp, hundredths, ROUND, radians, rgb, type Shape, tenths } from './shape'
import type { Values } from './values'

const OUTLINE_POINTS = 96

/** Returns what draws the body for one frame: flat shading with a darker rim along the lower right. */
export function drawBody(parent: Shape, id: string) {
  const clip = parent.add('clipPath', { id: `${id}-body` }).add('path')
  const clipped = parent.add('g', { 'clip-path': `url(#${id}-body)` })
  const shade = clipped.add('path')
  const lit = clipped.add('path')
  const highlight = clipped.add('ellipse')
  const outline = parent.add('path', { fill: 'none', 'stroke-width': 4.5, ...ROUND })
  let drawnForm = ''

  return (values: Values, { w, h }: Figure): void => {
    const n = hundredths(clamp(values.n, 1.6, 9))
    const taper = hundredths(clamp(values.taper, 0.05, 1))
    const form = `${tenths(w)} ${tenths(h)} ${n} ${taper}`
    if (form !== drawnForm) {
      drawnForm = form
      const data = superellipse(w, h, n, taper)
      for (const shape of [clip, shade, lit, outline]) shape.set('d', data)
      highlight.set('rx', tenths(0.13 * w)).set('ry', tenths(0.065 * h))
    }

    // The light comes from the page's upper left however the body leans.
    const lean = -values.rot
    lit.place(...turned(-0.11 * w, -0.13 * h, lean), 0, 0.95)
    highlight.place(...turned(-0.22 * w, -0.27 * h, lean), lean - 28)

    const { r1, g1, b1, r2, g2, b2 } = values
    shade.set('fill', rgb(r2, g2, b2))
    lit.set('fill', rgb(r1, g1, b1))
    highlight.set('fill', rgb(paler(r1), paler(g1), paler(b1)))
    outline.set('stroke', rgb(r2 / 2, g2 / 2, b2 / 2))
  }
}

function superellipse(w: number, h: number, n: number, taper: number): string {
  const squared = (value: number) => Math.sign(value) * Math.abs(value) ** (2 / n)
  const points = Array.from({ length: OUTLINE_POINTS }, (_, index) => {
    const angle = (2 * Math.PI * index) / OUTLINE_POINTS
    const down = squared(Math.sin(angle))
    const across = squared(Math.cos(angle)) * (1 - (1 - taper) * Math.max(0, -down) ** 0.85)
    return `${hundredths((across * w) / 2)} ${hundredths((down * h) / 2)}`
  })
  return `M${points.join('L')}Z`
}

function turned(x: number, y: number, degrees: number): [number, number] {
  const cos = Math.cos(radians(degrees))
  const sin = Math.sin(radians(degrees))
  return [x * cos - y * sin, x * sin + y * cos]
}

function paler(channel: number): number {
  return channel + (255 - channel) * 0.55
}
