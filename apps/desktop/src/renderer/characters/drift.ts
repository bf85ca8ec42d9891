import type { Values } from './values'

/** What one drawing of a character depends on. */
export interface Frame {
  values: Values
  /** From 0 with open eyes to 1 with shut ones. */
  blink: number
  /** The angle of a hanging tool. */
  swing: number
}

const FADE_REACH = 20

/** About how many units of the drawing a change of 1 in a value moves something. For the others it is 1. */
const REACH: Partial<Values> = {
  sx: 70,
  sy: 130,
  rot: 2,
  n: 10,
  taper: 70,
  kt: 15,
  kb: 15,
  lx: 0.7,
  // See GLOW_REACH.
  glow: 0,
  brow: FADE_REACH,
  cheek: FADE_REACH,
  ant: FADE_REACH,
  acc_notetaker: 30,
  acc_deploy: 30,
  acc_hermes: 30,
  acc_scribe: 30,
  acc_chief: 30,
  acc_watch: 30,
}
const BLINK_REACH = 15
/** How much of a blink passes in a second. */
export const BLINK_SPEED = 7
const SWING_REACH = 0.6
/** Of the tip of an antenna. Without one nothing glows. */
const GLOW_REACH = 4

/** How fast, in units a second, the part that moves most is moving. */
export function speed(vel: Values, blink: number, names: readonly (keyof Values)[]): number {
  let most = blink > 0 ? BLINK_SPEED * BLINK_REACH : 0
  for (const name of names) most = Math.max(most, Math.abs(vel[name]) * (REACH[name] ?? 1))
  return most
}

/** How far, in units, the part that has moved most has moved between two frames. */
export function drift(from: Frame, to: Frame, names: readonly (keyof Values)[]): number {
  let most = Math.max(
    Math.abs(to.blink - from.blink) * BLINK_REACH,
    Math.abs(to.swing - from.swing) * SWING_REACH * to.values.acc_watch,
    Math.abs(to.values.glow - from.values.glow) * GLOW_REACH * to.values.ant,
  )
  for (const name of names) most = Math.max(most, Math.abs(to.values[name] - from.values[name]) * (REACH[name] ?? 1))
  return most
}
