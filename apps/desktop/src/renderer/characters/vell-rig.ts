import { mayMove, onStir } from '../lib/motion/rest'
import { BODIES, bodyOf } from './bodies'
import { Drawing } from './drawing'
import { BLINK_SPEED, drift, type Frame, speed } from './drift'
import { forget, wake } from './frameLoop'
import { MOTIONS, spring } from './motion'
import { POSES, type RigState } from './poses'
import { watchSight } from './sight'
import { namesOf, restingValues, type Values } from './values'

/** In these a character that isn't lively rests as soon as it has settled. */
const STILL: ReadonlySet<RigState> = new Set(['idle', 'done'])
const SETTLE_SECONDS = 1.1
const CALM_AMPLITUDE = 0.45

// A small character's sway is a fraction of a pixel in a frame, and painting is nearly all that a character costs.
const LEAST_SEEN_PIXELS = 0.3
const QUICK_PIXELS_PER_SECOND = 25

const reducedMotion = globalThis.matchMedia?.('(prefers-reduced-motion: reduce)')
let isMotionReduced = reducedMotion?.matches ?? false

export interface CharOptions {
  /** A key of `BODIES`. */
  kind?: string
  /** The tool; without one the body holds its own. */
  acc?: string
  state?: RigState
  /** Moves fully, and for longer. */
  lively?: boolean
  /** Starts as if it had been in its state for a while. */
  settled?: boolean
  size?: number
  label?: string
}

/** One animated character. It knows nothing of rooms, runs or members. */
export class Char {
  static readonly all = new Set<Char>()

  static stirIn(area: Element): void {
    for (const rig of Char.all) if (area.contains(rig.host)) rig.stir()
  }

  kind: string
  accKind: string | undefined
  state: RigState
  readonly lively: boolean
  readonly cur: Values
  readonly vel: Values
  /** The rig's own clock in seconds. It stands while the rig rests. */
  t = 0
  enteredAt = 0
  /** From 0 with open eyes to 1 with shut ones. */
  blink = 0

  private stirredAt = 0
  /** It has moved for long enough, and takes its pose. */
  private isCalm = false
  private blinkAt = 1 + 3 * Math.random()
  private readonly seed = 100 * Math.random()
  private readonly drawing: Drawing
  private readonly names: (keyof Values)[]
  private readonly pixelsPerUnit: number
  private resting: Values
  private drawn: Frame
  private isInSight = true
  private stopWatchingSight: (() => void) | undefined

  constructor(
    private readonly host: Element,
    options: CharOptions = {},
  ) {
    this.kind = options.kind ?? 'vell'
    this.accKind = options.acc
    this.state = options.state ?? 'idle'
    this.lively = options.lively ?? true
    if (options.settled) this.skipEntry()

    this.resting = this.restingValues()
    this.names = namesOf(this.resting)
    this.cur = { ...this.resting }
    this.vel = { ...this.resting }
    for (const name of this.names) this.vel[name] = 0

    const size = options.size ?? 160
    this.pixelsPerUnit = size / 200
    this.drawing = new Drawing(host, size, options.label || this.kind)
    this.drawn = this.frame()
    this.draw()
    Char.all.add(this)
    if (!this.isResting) this.wake()
  }

  get isResting(): boolean {
    return isMotionReduced || !this.isInSight || this.isSettled
  }

  setState(state: RigState): void {
    if (state === this.state) return
    this.state = state
    this.nudge()
  }

  /** Enters the current state afresh, with a squash and a small jump. */
  nudge(): void {
    this.enteredAt = this.t
    this.vel.sy -= 2.2
    this.vel.y -= 60
    this.retarget()
  }

  /** Lets it move for a while again, unless it stands in its state. */
  stir(): void {
    this.stirredAt = this.t
    this.isCalm = false
    if (!this.isResting) this.wake()
  }

  setKind(kind: string): void {
    if (kind === this.kind) return
    this.kind = kind
    this.vel.sx += 1.5
    this.retarget()
  }

  setAcc(acc: string | undefined): void {
    this.accKind = acc
    this.retarget()
  }

  targets(): Values {
    if (this.isCalm) return this.resting
    const motion = MOTIONS[this.state]({
      time: this.t + this.seed,
      secondsInState: this.t - this.enteredAt,
      amplitude: this.lively ? 1 : CALM_AMPLITUDE,
    })
    return { ...this.resting, ...motion }
  }

  get isQuick(): boolean {
    return this.lively || speed(this.vel, this.blink, this.names) * this.pixelsPerUnit > QUICK_PIXELS_PER_SECOND
  }

  step(seconds: number): void {
    if (isMotionReduced || !this.isInSight) this.jumpToRest()
    else this.advance(seconds)
    if (this.isResting || this.hasMovedEnough()) this.draw()
    if (this.isResting) this.drawing.setMoving(false)
    if (this.isSettled) this.forgetSight()
  }

  wake(): void {
    this.stopWatchingSight ??= watchSight(this.host, (isInSight) => {
      this.isInSight = isInSight
      if (!this.isResting) this.wake()
    })
    this.drawing.setMoving(true)
    wake(this)
  }

  draw(): void {
    this.drawn = { ...this.frame(), values: { ...this.cur } }
    this.drawing.draw(this.drawn)
  }

  discard(): void {
    forget(this)
    this.forgetSight()
    Char.all.delete(this)
    this.drawing.remove()
  }

  private get isSettled(): boolean {
    return (this.isCalm || this.isStill) && this.t - this.enteredAt > SETTLE_SECONDS && this.blink === 0
  }

  private get isStill(): boolean {
    return !this.lively && STILL.has(this.state)
  }

  private skipEntry(): void {
    this.enteredAt = this.t - 2 * SETTLE_SECONDS
  }

  private hasMovedEnough(): boolean {
    return this.lively || drift(this.drawn, this.frame(), this.names) * this.pixelsPerUnit >= LEAST_SEEN_PIXELS
  }

  /** Most faces on a page are settled, and each one that is watched would cost a little at every frame. */
  private forgetSight(): void {
    this.stopWatchingSight?.()
    this.stopWatchingSight = undefined
    this.isInSight = true
  }

  private restingValues(): Values {
    return restingValues(bodyOf(this.kind), this.state, this.accKind ?? this.kind)
  }

  private retarget(): void {
    this.resting = this.restingValues()
    this.stir()
    this.wake()
  }

  private jumpToRest(): void {
    Object.assign(this.cur, this.resting)
    for (const name of this.names) this.vel[name] = 0
    this.blink = 0
    this.skipEntry()
  }

  private advance(seconds: number): void {
    this.t += seconds
    if (!this.isCalm && !this.isStill && !mayMove(this.host, this.t - this.stirredAt, this.lively)) {
      this.isCalm = true
      this.enteredAt = this.t
    }
    const targets = this.targets()
    for (const name of this.names) spring(name, this.cur, this.vel, targets[name], seconds)

    // The smiling eyes of `done` never blink.
    if (this.state !== 'done' && this.t > this.blinkAt) {
      this.blink = 1
      this.blinkAt = this.t + 2.4 + 3.2 * Math.random()
    }
    this.blink = Math.max(0, this.blink - BLINK_SPEED * seconds)
  }

  private frame(): Frame {
    const swing = isMotionReduced ? 0 : 14 * Math.sin(2.2 * this.t) * (this.lively ? 1 : 0.4)
    return { values: this.cur, blink: this.blink, swing }
  }
}

reducedMotion?.addEventListener('change', ({ matches }) => {
  isMotionReduced = matches
  for (const rig of Char.all) if (!rig.isResting) rig.wake()
})

onStir(Char.stirIn)

// For whoever looks at the page from outside, such as a test of the real window.
Object.assign(globalThis, { VarloCast: { Char, BODIES, POSES } })
