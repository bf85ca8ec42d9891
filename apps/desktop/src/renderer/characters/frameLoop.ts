// A page that was hidden or stalled goes on where it was.
const LONGEST_STEP_SECONDS = 0.05
// A frame that paints anything costs several times one that paints nothing, however little it paints. So all rigs
// paint their faintest motions in the same frames, the beats.
const BEAT_MS = 60

export interface Stepped {
  readonly isResting: boolean
  step(seconds: number, isBeat: boolean): void
}

const awake = new Set<Stepped>()
let isRunning = false
let lastFrameAt = 0
let lastBeatAt = 0

/** Steps the rig at every frame until it rests. While all rest, the page is asked for no frames at all. */
export function wake(rig: Stepped): void {
  awake.add(rig)
  if (isRunning) return
  isRunning = true
  lastFrameAt = performance.now()
  requestAnimationFrame(frame)
}

export function forget(rig: Stepped): void {
  awake.delete(rig)
}

function frame(now: number): void {
  const seconds = Math.min(LONGEST_STEP_SECONDS, Math.max(0, now - lastFrameAt) / 1000)
  lastFrameAt = now
  const isBeat = now - lastBeatAt >= BEAT_MS
  if (isBeat) lastBeatAt = now
  for (const rig of awake) {
    rig.step(seconds, isBeat)
    if (rig.isResting) awake.delete(rig)
  }
  isRunning = awake.size > 0
  if (isRunning) requestAnimationFrame(frame)
}
