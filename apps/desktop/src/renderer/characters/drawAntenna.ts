import type { Figure } from './figure'
import { clamp, path, ROUND, rgb, type Shape } from './shape'
import type { Values } from './values'

/** Returns what draws the antenna for one frame. Only Vell has one, so its shapes are made when first seen. */
export function drawAntenna(group: Shape, id: string) {
  let shapes: ReturnType<typeof addShapes> | undefined

  return ({ ant, bend, glow }: Values, { h }: Figure): void => {
    group.fade(ant, 'opacity')
    if (ant <= 0) return
    shapes ??= addShapes(group, id)

    const top = -h / 2
    const tipX = 14 + 0.8 * bend
    const tipY = top - 28 + 0.9 * bend
    const stalk = path`M6 ${top + 3}Q${10 + 0.2 * bend} ${top - 16} ${tipX} ${tipY}`
    for (const stroke of shapes.stalk) stroke.set('d', stalk)

    const lit = clamp(glow, 0, 1)
    shapes.halo.centre(tipX, tipY).fade(0.85 * lit)
    shapes.tip.centre(tipX, tipY).set('fill', rgb(205 + 35 * lit, 150 + 17 * lit, 80 - 22 * lit))
  }
}

function addShapes(group: Shape, id: string) {
  const blur = group.add('filter', { id: `${id}-blur`, x: -1, y: -1, width: 3, height: 3 })
  blur.add('feGaussianBlur', { stdDeviation: 6 })
  return {
    stalk: [
      group.add('path', { fill: 'none', stroke: '#7A4E1E', 'stroke-width': 9, ...ROUND }),
      group.add('path', { fill: 'none', stroke: '#E8AE55', 'stroke-width': 4.5, ...ROUND }),
    ],
    halo: group.add('circle', { r: 16, fill: '#F0A73A', filter: `url(#${id}-blur)` }),
    tip: group.add('circle', { r: 8.5, stroke: '#7A4E1E', 'stroke-width': 3.5 }),
  }
}
