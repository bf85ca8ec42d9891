// A page that was hidden or stalled goes on where it was.
const LONGEST_STEP_SECONDS = 0.1
// A frame that paints anything costs much, however little it paints, and small faces move too little to need 60 of
// them a second. So while nobody is quick, all rigs share one frame in five: the first after this time.
const CALM_PAUSE_MS = 72

export interface Stepped {
  readonly isResting: boolean
  /** It moves so fast that it would be seen to jump from one calm frame to the next. */
  readonly isQuick: boolean
  step(seconds: number): void
}

const awake = new Set<Stepped>()
let isRunning = false
let pause: ReturnType<typeof setTimeout> | undefined
let nextFrame = 0
let lastFrameAt = 0

/** Steps the rig until it rests. While all rest, the page is asked for no frames at all. */
export function wake(rig: Stepped): void {
  awake.add(rig)
  if (!isRunning) lastFrameAt = performance.now()
  if (isRunning && pause === undefined) return
  isRunning = true
  askForFrame()
}

export function forget(rig: Stepped): void {
  awake.delete(rig)
  if (awake.size > 0) return
  clearTimeout(pause)
  pause = undefined
  cancelAnimationFrame(nextFrame)
  isRunning = false
}

function askForFrame(): void {
  clearTimeout(pause)
  pause = undefined
  nextFrame = requestAnimationFrame(frame)
}

function frame(now: number): void {
  const seconds = Math.min(LONGEST_STEP_SECONDS, Math.max(0, now - lastFrameAt) / 1000)
  lastFrameAt = now
  let isAnyQuick = false
  for (const rig of awake) {
    rig.step(seconds)
    if (rig.isResting) awake.delete(rig)
    else isAnyQuick ||= rig.isQuick
  }
  isRunning = awake.size > 0
  if (isAnyQuick) askForFrame()
  else if (isRunning) pause = setTimeout(askForFrame, CALM_PAUSE_MS)
}
