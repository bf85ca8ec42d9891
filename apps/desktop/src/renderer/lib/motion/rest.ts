const MOVES_SECONDS = 4
/** Whoever waits for something would take a spinner that stands for a window that hangs. */
const AWAITED_SECONDS = 60
const AWAITED = '[role="status"], [aria-busy="true"]'

/** Whoever points at a row means the face in it too. */
const POINTED_AT = 'li, article, button, a, fieldset, [role="group"]'
const STIR_AGAIN_MS = 1000

type StirListener = (area: Element) => void

const stirListeners = new Set<StirListener>()
/** Where each endless animation was on its own clock when it was last stirred. */
const stirredAt = new WeakMap<Animation, number>()
let isAway = false

/**
 * What moves has the window painted many times a second, and nothing else does while nobody touches it. So whatever
 * would move without end does so for some seconds after it came, changed or had the pointer over it, and then rests in a
 * pose that still tells its state. While the person is at another window it rests at once: a hidden one is painted too.
 */
export function mayMove(element: Element, movedSeconds: number, isAwaited = false): boolean {
  if (isAway) return false
  return movedSeconds < MOVES_SECONDS || (movedSeconds < AWAITED_SECONDS && (isAwaited || !!element.closest(AWAITED)))
}

/** Tells in which area whatever rests is to move again. */
export function onStir(listener: StirListener): void {
  stirListeners.add(listener)
}

/** Holds every endless CSS animation to this rule, also one that is written later. Gives the function that ends it. */
export function letMotionRest(): () => void {
  const life = new AbortController()
  const { signal } = life
  document.addEventListener('animationiteration', restAfterTurn, { signal })
  document.addEventListener('pointermove', stirUnderPointer(), { passive: true, signal })
  const lookAgain = () => {
    // The page also loses the focus to a frame inside it.
    isAway = !document.hasFocus()
    if (!isAway) stir(document.documentElement)
  }
  window.addEventListener('focus', lookAgain, { signal })
  window.addEventListener('blur', lookAgain, { signal })
  return () => life.abort()
}

/** Only at the end of a turn, where a ring stands upright and a blinking cursor shows. */
function restAfterTurn({ target }: AnimationEvent): void {
  if (!(target instanceof Element)) return
  for (const animation of endlessIn(target)) {
    const movedMs = Number(animation.currentTime) - (stirredAt.get(animation) ?? 0)
    if (!mayMove(target, movedMs / 1000)) animation.pause()
  }
}

function stirUnderPointer(): (event: PointerEvent) => void {
  let lastArea: Element | null = null
  let lastAt = 0
  return ({ target, timeStamp }) => {
    const area = target instanceof Element ? target.closest(POINTED_AT) : null
    if (area === lastArea && timeStamp - lastAt < STIR_AGAIN_MS) return
    lastArea = area
    lastAt = timeStamp
    if (area) stir(area)
  }
}

function stir(area: Element): void {
  for (const animation of endlessIn(area)) {
    stirredAt.set(animation, Number(animation.currentTime))
    if (animation.playState === 'paused') animation.play()
  }
  for (const listener of stirListeners) listener(area)
}

function endlessIn(area: Element): Animation[] {
  return area.getAnimations({ subtree: true }).filter(({ effect }) => effect?.getTiming().iterations === Infinity)
}
