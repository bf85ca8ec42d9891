import type { RigState } from './poses'
import type { Values } from './values'

const { PI, abs, sin } = Math

const STIFFNESS = 190
const DAMPING = 17
const LONGEST_SUBSTEP_SECONDS = 1 / 240
const CLOSE_ENOUGH = 0.001

const HOP_CYCLE_SECONDS = 2.6

export interface Moment {
  /** Seconds on the rig's clock, offset by its seed so that no two characters move in step. */
  time: number
  secondsInState: number
  amplitude: number
}

/** How each state moves the resting values. */
export const MOTIONS: Record<RigState, (moment: Moment) => Partial<Values>> = {
  idle: ({ time, amplitude }) => ({
    sy: 1 + 0.018 * sin(1.7 * time) * amplitude,
    lx: 2.2 * sin(0.45 * time) * amplitude,
    ly: 0.8 * sin(0.3 * time),
  }),
  working: ({ time, amplitude }) => ({
    y: -2.6 * abs(sin(6.2 * time)) * amplitude,
    rot: 2.2 * sin(3.1 * time) * amplitude,
    lx: -4 + 8 * ((0.9 * time) % 1),
    glow: 0.3 + 0.1 * sin(4 * time),
  }),
  waiting: ({ time, amplitude }) => {
    const phase = (time % HOP_CYCLE_SECONDS) / HOP_CYCLE_SECONDS
    const hop = hopHeight(phase) * amplitude
    return {
      y: -14 * hop,
      sy: 1 + 0.04 * hop,
      rot: phase < 0.28 ? 5 * sin((2 * PI * phase) / 0.28) * amplitude : 0,
      glow: 0.75 + 0.25 * sin(5 * time),
    }
  },
  blocked: ({ time, amplitude }) => ({
    rot: -4 + 3 * sin(1.3 * time) * amplitude,
    lx: 1.5 * sin(0.8 * time),
    sx: time % 4.2 < 0.25 ? 1 + 0.03 * sin(60 * time) * amplitude : 1,
  }),
  done: ({ time, secondsInState, amplitude }) => ({
    rot: 2.4 * sin(1.6 * time) * amplitude,
    y: secondsInState < 0.5 ? -18 * sin((PI * secondsInState) / 0.5) * amplitude : 0,
  }),
}

/** Moves one value towards its target on a damped spring that overshoots a little. */
export function spring(name: keyof Values, cur: Values, vel: Values, target: number, seconds: number): void {
  let value = cur[name]
  let velocity = vel[name]
  if (value === target && velocity === 0) return

  const substeps = Math.max(1, Math.ceil(seconds / LONGEST_SUBSTEP_SECONDS))
  const substep = seconds / substeps
  for (let done = 0; done < substeps; done++) {
    velocity += (STIFFNESS * (target - value) - DAMPING * velocity) * substep
    value += velocity * substep
  }

  // A spring never quite arrives; a value that has arrived needs no drawing.
  const hasArrived = abs(target - value) < CLOSE_ENOUGH && abs(velocity) < CLOSE_ENOUGH
  cur[name] = hasArrived ? target : value
  vel[name] = hasArrived ? 0 : velocity
}

// A hop, a smaller second hop, then rest.
function hopHeight(phase: number): number {
  if (phase < 0.12) return sin((PI * phase) / 0.12)
  if (phase > 0.18 && phase < 0.28) return 0.55 * sin((PI * (phase - 0.18)) / 0.1)
  return 0
}
