/*
 * Describes the six tools as lists of parts: where each part is anchored, where it slides in from,
 * and which SVG shapes it consists of. `drawTools` calls a part's `build` once, when its tool is
 * first seen, and from then on fades and places the group that `build` filled. Shapes are
 * therefore drawn around the group's own origin, which is also the point they turn and scale
 * about. The headband and the glasses have no anchor, so they return a function that fits them to
 * the body in each frame in which they are visible.
 */
import type { Figure } from './figure'
import { path, ROUND, type Shape, tenths } from './shape'
import type { Values } from './values'

/**
 * A new kind also needs its `acc_` value in `accT`, and a reach in `drift.ts`, where it would
 * otherwise count as 1 instead of 30.
 */
export const TOOL_KINDS = ['notetaker', 'deploy', 'hermes', 'scribe', 'chief', 'watch'] as const
export type ToolKind = (typeof TOOL_KINDS)[number]

type Point = readonly [x: number, y: number]

export interface ToolPart {
  layer: 'back' | 'front'
  /** Its anchor, from the body's centre. A part without one is drawn from the body's own measures. */
  at?: (figure: Figure) => Point
  /** The offset from which it slides in. */
  from: Point
  rot?: number
  /**
   * Has an effect only together with `at`; a part without an anchor is placed at scale 1.
   */
  scale?: number
  swings?: boolean
  /** Adds its shapes. A part that follows the body returns what redraws them for one frame. */
  build: (group: Shape) => ((figure: Figure, values: Values) => void) | undefined
}

const INK = '#1F2228'
/**
 * Spread it before a shape's own `stroke-width`, since the later key wins.
 */
const INKED = { stroke: INK, 'stroke-width': 3.2, ...ROUND }

/** Each tool is named after the body that carries it unless told otherwise. */
export const ACC: Record<ToolKind, ToolPart[]> = {
  notetaker: [{ layer: 'front', from: [0, -26], build: headband }, earCup(-1), earCup(1)],
  deploy: [
    { layer: 'back', at: ({ w, h }) => [w / 2 - 2, -h / 2 + 18], from: [-18, 30], rot: 36, scale: 1.75, build: wrench },
  ],
  hermes: [{ layer: 'front', from: [0, -30], build: glasses }],
  scribe: [
    { layer: 'back', at: ({ w, h }) => [0.22 * w, -h / 2 + 14], from: [-10, 34], rot: 26, scale: 1.45, build: pencil },
  ],
  chief: [
    { layer: 'front', at: ({ w, h }) => [w / 2 - 6, h / 2 - 32], from: [10, 40], rot: 9, scale: 1.4, build: clipboard },
  ],
  watch: [
    { layer: 'front', at: ({ w }) => [w / 2 + 12, 2], from: [26, -18], scale: 1.55, swings: true, build: lantern },
  ],
}

function headband(group: Shape) {
  // The grey stroke lies on the wider dark one, which leaves a rim of 2.75 on either side.
  const strokes = [
    group.add('path', { fill: 'none', ...INKED, 'stroke-width': 10 }),
    group.add('path', { fill: 'none', stroke: '#5A606B', 'stroke-width': 4.5, ...ROUND }),
  ]
  return ({ w, h }: Figure) => {
    // The height of the control points, which the curve doesn't reach: with `h` 100 they lie at
    // -76 and the band peaks at -60, 10 above the body.
    const crown = -h / 2 - 26
    const band = path`M${-w / 2 - 1} -12C${-w / 2 - 4} ${crown} ${w / 2 + 4} ${crown} ${w / 2 + 1} -12`
    for (const stroke of strokes) stroke.set('d', band)
  }
}

function earCup(side: number): ToolPart {
  return {
    layer: 'front',
    // The same x as the band's end on that side, so the cup, painted later, covers it.
    at: ({ w }) => [side * (w / 2 + 1), -4],
    from: [0, -26],
    build(group): undefined {
      group.add('rect', { x: -9, y: -16, width: 18, height: 32, rx: 8, fill: '#4B505A', ...INKED })
      // Lies towards the outside: x runs from 0.5 to 5.5 on the right and from -5.5 to -0.5 on the
      // left.
      group.add('rect', { x: 3 * side - 2.5, y: -10, width: 5, height: 20, rx: 2.5, fill: '#6E747F' })
    },
  }
}

function wrench(group: Shape): undefined {
  group.add('path', { d: 'M-5 -4V37a5 5 0 0 0 10 0V-4Z', fill: '#C9CED6', ...INKED })
  group.add('path', { d: 'M-6 -23.5A13 13 0 1 0 6 -23.5V-13.5H-6Z', fill: '#C9CED6', ...INKED })
  group.add('rect', { x: -3, y: 4, width: 3, height: 30, rx: 1.5, fill: '#EEF1F5' })
}

// They follow the gaze, but not the tilt of the eyes.
function glasses(group: Shape) {
  const wire = { stroke: '#3A2416', 'stroke-width': 3.4, ...ROUND }
  const frame = group.add('g', wire)
  const left = frame.add('circle', { fill: '#fff', 'fill-opacity': 0.14 })
  const right = frame.add('circle', { fill: '#fff', 'fill-opacity': 0.14 })
  const bridge = frame.add('path', { fill: 'none' })
  return ({ eyeLine, eyeSpread, gazeX, gazeY }: Figure, { rx }: Values) => {
    const radius = tenths(rx + 6)
    // The gaze moves only this group, so the lenses and the bridge are rewritten only when the
    // eyes' size or spacing changes.
    frame.place(gazeX, eyeLine + gazeY)
    left.set('cx', tenths(-eyeSpread)).set('r', radius)
    right.set('cx', tenths(eyeSpread)).set('r', radius)
    bridge.set('d', path`M${radius - eyeSpread} 0Q0 -3 ${eyeSpread - radius} 0`)
  }
}

function pencil(group: Shape): undefined {
  group.add('rect', { x: -5.5, y: -40, width: 11, height: 44, fill: '#F2C14E', ...INKED })
  group.add('path', { d: 'M-5.5 -40L0 -54L5.5 -40Z', fill: '#F4D9A8', ...INKED })
  group.add('path', { d: 'M-1.8 -49.5L0 -54L1.8 -49.5Z', fill: INK })
  group.add('rect', { x: -2.6, y: -36, width: 3, height: 34, fill: '#F8DA8A' })
}

function clipboard(group: Shape): undefined {
  group.add('rect', { x: -16, y: -20, width: 32, height: 40, rx: 3.5, fill: '#B07D45', ...INKED })
  group.add('rect', { x: -11, y: -13, width: 22, height: 28, fill: '#F3EEE4' })
  group.add('rect', { x: -7, y: -23, width: 14, height: 7, rx: 2, fill: '#9AA1AB', ...INKED, 'stroke-width': 2.6 })
  group.add('path', { d: 'M-7 -6H7M-7 0H7M-7 6H2', stroke: '#8A8F98', 'stroke-width': 2.2, ...ROUND })
}

function lantern(group: Shape): undefined {
  group.add('circle', { cy: 10, r: 15, fill: '#FFC961', 'fill-opacity': 0.28 })
  // The handle arches over the origin, so the lantern swings from there.
  group.add('path', { d: 'M-6 0A6 6 0 0 1 6 0', fill: 'none', ...INKED, 'stroke-width': 3 })
  group.add('rect', { x: -9, y: -1, width: 18, height: 24, rx: 4, fill: '#3E434C', ...INKED })
  group.add('rect', { x: -5, y: 3.5, width: 10, height: 15, fill: '#FFD27A' })
  group.add('rect', { x: -3.5, y: 6, width: 2.5, height: 9, fill: '#FFF1C9' })
}
