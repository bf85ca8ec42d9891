export type RigState = 'idle' | 'working' | 'waiting' | 'blocked' | 'done'

/** Only in these does a character hold out its tool. */
export const ACTIVE: ReadonlySet<RigState> = new Set(['working', 'waiting', 'blocked'])

/** Lengths are in units of the 200 by 200 drawing, angles in degrees. */
export interface Pose {
  /** An eye's half-width and half-height. */
  rx: number
  ry: number
  /** The upper and lower lid, as shares of `ry`. A lower lid below 0 makes a crescent. */
  kt: number
  kb: number
  /** Positive lowers the eyes' outer ends. */
  tilt: number
  /** The gaze. */
  lx: number
  ly: number
  /** The brows' opacity, and their angle: positive raises the inner ends. */
  brow: number
  browT: number
  /** The mouth's width, its smile and its opening. */
  mw: number
  mc: number
  mo: number
  /** The cheeks' opacity. */
  cheek: number
  /** The antenna's glow and bend. */
  glow: number
  bend: number
  /** The body's vertical scale and rotation. */
  sy: number
  rot: number
}

// biome-ignore format: the states line up for comparing
export const POSES: Record<RigState, Pose> = {
  idle: {
    rx: 12.5, ry: 15, kt: 1, kb: 1, tilt: 0, lx: 0, ly: 0, brow: 0, browT: 0,
    mw: 18, mc: 6, mo: 0, cheek: 0.35, glow: 0.12, bend: 4, sy: 1, rot: 0,
  },
  working: {
    rx: 13, ry: 10, kt: 0.75, kb: 1, tilt: -5, lx: -2, ly: 3, brow: 0.75, browT: -10,
    mw: 11, mc: 1, mo: 0, cheek: 0.25, glow: 0.35, bend: 2, sy: 1, rot: 0,
  },
  waiting: {
    rx: 14, ry: 18, kt: 1, kb: 1, tilt: 0, lx: 0, ly: -1, brow: 0.55, browT: 8,
    mw: 10, mc: 2, mo: 6, cheek: 0.3, glow: 1, bend: 0, sy: 1, rot: 0,
  },
  blocked: {
    rx: 12, ry: 14, kt: 1, kb: 1, tilt: 14, lx: 0, ly: 2, brow: 1, browT: 18,
    mw: 16, mc: -6, mo: 0, cheek: 0.08, glow: 0.04, bend: 20, sy: 0.97, rot: -4,
  },
  done: {
    rx: 13, ry: 11, kt: 1, kb: -0.55, tilt: 0, lx: 0, ly: -1, brow: 0, browT: 0,
    mw: 26, mc: 10, mo: 10, cheek: 0.6, glow: 0.3, bend: 3, sy: 1, rot: 0,
  },
}
