import { clamp } from './shape'
import type { Values } from './values'

/** The measures of one frame that body, face and tools share. The origin is the body's centre; y runs down. */
export interface Figure {
  w: number
  h: number
  /** The middle between the eyes before the gaze moves them, and how far each is from it. */
  eyeLine: number
  eyeSpread: number
  gazeX: number
  gazeY: number
}

export function figureOf(values: Values): Figure {
  const w = values.w * values.sx
  return {
    w,
    h: values.h * clamp(values.sy, 0.8, 1.2),
    eyeLine: values.faceDy - 2,
    eyeSpread: clamp(0.21 * w, 18, 30),
    gazeX: 0.6 * values.lx,
    gazeY: 0.5 * values.ly,
  }
}
