import { BODIES, bodyOf } from './bodies'
import { Drawing } from './drawing'
import { forget, wake } from './frameLoop'
import { MOTIONS, spring } from './motion'
import { POSES, type RigState } from './poses'
import { namesOf, restingValues, type Values } from './values'

/** In these a character that isn't lively comes to rest. */
const STILL: ReadonlySet<RigState> = new Set(['idle', 'done'])
const SETTLE_SECONDS = 1.1
const CALM_AMPLITUDE = 0.45

const reducedMotion = globalThis.matchMedia?.('(prefers-reduced-motion: reduce)')

export interface CharOptions {
  /** A key of `BODIES`. */
  kind?: string
  /** The tool; without one the body holds its own. */
  acc?: string
  state?: RigState
  /** Moves fully and never rests. */
  lively?: boolean
  /** Starts as if it had been in its state for a while. */
  settled?: boolean
  size?: number
  label?: string
}

/** One animated character. It knows nothing of rooms, runs or members. */
export class Char {
  static readonly all = new Set<Char>()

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

  private blinkAt = 1 + 3 * Math.random()
  private readonly seed = 100 * Math.random()
  private readonly drawing: Drawing
  private readonly names: (keyof Values)[]
  private resting: Values

  constructor(host: Element, options: CharOptions = {}) {
    this.kind = options.kind ?? 'vell'
    this.accKind = options.acc
    this.state = options.state ?? 'idle'
    this.lively = options.lively ?? true
    if (options.settled) this.enteredAt = -2 * SETTLE_SECONDS

    this.resting = this.restingValues()
    this.names = namesOf(this.resting)
    this.cur = { ...this.resting }
    this.vel = { ...this.resting }
    for (const name of this.names) this.vel[name] = 0

    this.drawing = new Drawing(host, options.size ?? 160, options.label || this.kind)
    this.draw()
    Char.all.add(this)
    if (!this.isResting) wake(this)
  }

  get isResting(): boolean {
    if (reducedMotion?.matches) return true
    return !this.lively && STILL.has(this.state) && this.t - this.enteredAt > SETTLE_SECONDS && this.blink === 0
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
    const motion = MOTIONS[this.state]({
      time: this.t + this.seed,
      secondsInState: this.t - this.enteredAt,
      amplitude: this.lively ? 1 : CALM_AMPLITUDE,
    })
    return { ...this.resting, ...motion }
  }

  step(seconds: number): void {
    if (reducedMotion?.matches) this.jumpToRest()
    else this.advance(seconds)
    this.draw()
  }

  draw(): void {
    this.drawing.draw(this.cur, this.blink, reducedMotion?.matches ? 0 : this.swing())
  }

  discard(): void {
    forget(this)
    Char.all.delete(this)
    this.drawing.remove()
  }

  private restingValues(): Values {
    return restingValues(bodyOf(this.kind), this.state, this.accKind ?? this.kind)
  }

  private retarget(): void {
    this.resting = this.restingValues()
    wake(this)
  }

  private jumpToRest(): void {
    Object.assign(this.cur, this.resting)
    for (const name of this.names) this.vel[name] = 0
    this.blink = 0
  }

  private advance(seconds: number): void {
    this.t += seconds
    const targets = this.targets()
    for (const name of this.names) spring(name, this.cur, this.vel, targets[name], seconds)

    // The smiling eyes of `done` never blink.
    if (this.state !== 'done' && this.t > this.blinkAt) {
      this.blink = 1
      this.blinkAt = this.t + 2.4 + 3.2 * Math.random()
    }
    this.blink = Math.max(0, this.blink - 7 * seconds)
  }

  private swing(): number {
    return 14 * Math.sin(2.2 * this.t) * (this.lively ? 1 : 0.4)
  }
}

reducedMotion?.addEventListener('change', () => {
  for (const rig of Char.all) if (!rig.isResting) wake(rig)
})

// For whoever looks at the page from outside, such as a test of the real window.
Object.assign(globalThis, { VarloCast: { Char, BODIES, POSES } })
