import type { Body } from './bodies'
import { ACTIVE, POSES, type Pose, type RigState } from './poses'
import type { ToolKind } from './tools'

/** Everything about a character that moves. Each value follows its target on a spring. */
export interface Values
  extends Pose,
    Pick<Body, 'w' | 'h' | 'n' | 'taper' | 'faceDy'>,
    Record<'r1' | 'g1' | 'b1' | 'r2' | 'g2' | 'b2', number>,
    Record<`acc_${ToolKind}`, number> {
  /** The antenna's opacity. */
  ant: number
  /** How far the base is below the ground. */
  y: number
  /** The body's horizontal scale. */
  sx: number
}

export function restingValues(body: Body, state: RigState, tool: string): Values {
  const { w, h, n, taper, faceDy, antenna } = body
  return { ...POSES[state], w, h, n, taper, faceDy, ant: antenna, y: 0, sx: 1, ...cols(body), ...accT(state, tool) }
}

export function namesOf(values: Values): (keyof Values)[] {
  return Object.keys(values) as (keyof Values)[]
}

function cols({ c1, c2 }: Body) {
  // A colour of another form draws black instead of spoiling the springs with NaN.
  const channel = (color: string, at: number) => Number.parseInt(color.slice(at, at + 2), 16) || 0
  return {
    r1: channel(c1, 1),
    g1: channel(c1, 3),
    b1: channel(c1, 5),
    r2: channel(c2, 1),
    g2: channel(c2, 3),
    b2: channel(c2, 5),
  }
}

function accT(state: RigState, tool: string) {
  const shown = (kind: ToolKind) => (kind === tool && ACTIVE.has(state) ? 1 : 0)
  return {
    acc_notetaker: shown('notetaker'),
    acc_deploy: shown('deploy'),
    acc_hermes: shown('hermes'),
    acc_scribe: shown('scribe'),
    acc_chief: shown('chief'),
    acc_watch: shown('watch'),
  }
}
