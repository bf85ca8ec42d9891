import type { Figure } from './figure'
import { clamp, hundredths, path, ROUND, radians, type Shape } from './shape'
import type { Values } from './values'

// How far a cubic curve's controls reach to draw a quarter of an ellipse.
const ARC = 0.5523

const LEFT = -1
const RIGHT = 1

/** Returns what draws the face for one frame. */
export function drawFace(parent: Shape) {
  const cheeks = [LEFT, RIGHT].map((side) => drawCheek(parent, side))
  const eyes = [LEFT, RIGHT].map((side) => drawEye(parent.add('g'), side))
  const mouth = parent.add('path', { fill: '#3A2416', stroke: '#3A2416', 'stroke-width': 3.4, ...ROUND })

  return (values: Values, figure: Figure, blink: number): void => {
    for (const cheek of cheeks) cheek(values, figure)
    for (const eye of eyes) eye(values, figure, clamp(1 - blink, 0, 1))

    const corner = values.mw / 2
    const smile = 0.9 * values.mc
    const opening = Math.max(0, values.mo)
    mouth.place(0.3 * values.lx, figure.eyeLine + 25)
    mouth.set('d', path`M${-corner} 0Q0 ${smile - 0.15 * opening} ${corner} 0Q0 ${smile + opening} ${-corner} 0Z`)
  }
}

function drawCheek(parent: Shape, side: number) {
  const cheek = parent.add('ellipse', { rx: 11, ry: 6.5, fill: '#F28B7E' })
  return (values: Values, { eyeSpread, eyeLine }: Figure): void => {
    cheek.centre(side * (eyeSpread + 10), eyeLine + 19).fade(values.cheek)
  }
}

function drawEye(group: Shape, side: number) {
  const brow = group.add('path', { fill: 'none', stroke: '#3A2A1C', 'stroke-width': 3.2, ...ROUND })
  const ball = group.add('path', { fill: '#2B1D12' })
  const glint = group.add('circle', { fill: '#fff' })

  return (values: Values, figure: Figure, openness: number): void => {
    const { rx, kt } = values
    const ry = Math.max(0.6, values.ry * openness)
    const kb = 0.08 + (values.kb - 0.08) * openness
    group.place(side * figure.eyeSpread + figure.gazeX, figure.eyeLine + figure.gazeY, side * values.tilt)
    ball.set('d', `${path`M${-rx} 0`}${lid(rx, -ry * kt)}${lid(-rx, ry * kb)}Z`)

    glint.centre(0.32 * rx + 0.25 * values.lx, -0.42 * ry * kt + 0.2 * values.ly)
    glint.set('r', hundredths(0.3 * rx)).fade((ry * Math.min(kt, kb + 1) - 4) / 6)

    // From the open eye's height, so that the brows stay put through a blink.
    const height = -values.ry * kt - 8
    const angle = radians(-side * values.browT)
    const reach = 0.9 * rx * Math.cos(angle)
    const rise = 0.9 * rx * Math.sin(angle)
    brow
      .set('d', path`M${-reach} ${height + rise}Q0 ${height - 2.5} ${reach} ${height - rise}`)
      .fade(values.brow, 'stroke-opacity')
  }
}

/** Half an ellipse from (-x, 0) through (0, y) to (x, 0). */
function lid(x: number, y: number): string {
  return path`C${-x} ${ARC * y} ${-ARC * x} ${y} 0 ${y}C${ARC * x} ${y} ${x} ${ARC * y} ${x} 0`
}
