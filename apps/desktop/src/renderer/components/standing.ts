import { type MouseEvent, type ReactNode, type Ref, type RefCallback, useCallback } from 'react'

/** A button that begins so does what it says for good, unless it is told otherwise: none can forget the rule. */
const WORDS_FOR_GOOD = /^(Allow|Decline|Delete|Deny|Discard|Disconnect|Dismiss|Forget|Leave|Remove|Revoke|Unlink)\b/

/** Nobody can have read a thing, and chosen to press it, in less. */
const STANDING_MS = 700
const LOOK_EVERY_MS = 100
/** The page still rolls for a moment after the wheel has stopped. */
const ROLLING_MS = 300
const CLEARANCE_PX = 12

interface Standing {
  element: HTMLElement
  shownAt: number
  /** Where it stands, and since when. */
  x: number
  y: number
  placedAt: number
}

/** React may take a ref away and give it back while its element stays, so this outlives `shown`. */
const standings = new WeakMap<HTMLElement, Standing>()
const shown = new Set<HTMLElement>()
let isWatching = false
let timer: ReturnType<typeof setInterval> | undefined
let rolledAt = Number.NEGATIVE_INFINITY
let lastPress: PointerEvent | undefined

/**
 * Lists change by themselves, and what one meant to press may make way for something else. So whatever does something
 * for good counts a press only once it has stood at its place for a while. Until then it is marked `data-fresh`, which
 * lets the pointer pass. Gives the function that ends the watch; without one, everything counts at once.
 */
export function watchStanding(): () => void {
  isWatching = true
  const life = new AbortController()
  lookWhileAnyIsShown()
  const roll = () => {
    rolledAt = performance.now()
  }
  const press = (event: PointerEvent) => {
    lastPress = event
  }
  window.addEventListener('wheel', roll, { capture: true, passive: true, signal: life.signal })
  window.addEventListener('pointerdown', press, { capture: true, signal: life.signal })
  return () => {
    isWatching = false
    lookWhileAnyIsShown()
    life.abort()
  }
}

export function saysForGood(words: ReactNode): boolean {
  const [first] = [words].flat()
  return typeof first === 'string' && WORDS_FOR_GOOD.test(first)
}

/** The ref of something that does something for good, or names the key that does. `ref` goes on as it was. */
export function useStanding<Shown extends HTMLElement>(isForGood: boolean, ref?: Ref<Shown>): Ref<Shown> | undefined {
  const follow = useCallback<RefCallback<Shown>>(
    (element) => {
      if (!element) return
      const leave = passOn(ref, element)
      if (!standings.has(element)) stand(element)
      shown.add(element)
      lookWhileAnyIsShown()
      return () => {
        shown.delete(element)
        lookWhileAnyIsShown()
        leave()
      }
    },
    [ref],
  )
  return isForGood ? follow : ref
}

/** Whether a click on something that does something for good was meant for it. */
export function countsForGood({ currentTarget, detail }: MouseEvent<HTMLElement>): boolean {
  // A key has no clicks to count, and goes to what has the focus, wherever that has moved.
  if (detail === 0) return hasBeenShown(currentTarget)
  const standing = standings.get(currentTarget)
  if (!isWatching || !standing) return true
  look(standing)
  return detail === 1 && performance.now() - standing.placedAt >= STANDING_MS
}

/** Whether a key may do what `element` stands for. */
export function hasBeenShown(element: HTMLElement): boolean {
  const standing = standings.get(element)
  return !isWatching || !standing || performance.now() - standing.shownAt >= STANDING_MS
}

/** How far down `element` would have to stand to clear what the pointer has just pressed; 0 when it is clear. */
export function pixelsIntoPress(element: HTMLElement): number {
  if (!lastPress || performance.now() - lastPress.timeStamp > STANDING_MS) return 0
  const { left, right, top, bottom } = element.getBoundingClientRect()
  const { clientX: x, clientY: y } = lastPress
  const isUnder = x > left - CLEARANCE_PX && x < right + CLEARANCE_PX && y > top - CLEARANCE_PX
  return isUnder && y < bottom + CLEARANCE_PX ? y - top + CLEARANCE_PX : 0
}

/** From now on, as when something has only been scrolled into view. */
export function stand(element: HTMLElement): void {
  const { x, y } = element.getBoundingClientRect()
  const now = performance.now()
  const standing = { element, shownAt: now, x, y, placedAt: now }
  standings.set(element, standing)
  mark(standing)
}

function lookWhileAnyIsShown(): void {
  if (isWatching && shown.size > 0) {
    timer ??= setInterval(lookAtAll, LOOK_EVERY_MS)
  } else {
    clearInterval(timer)
    timer = undefined
  }
}

function lookAtAll(): void {
  // All are measured before any is marked, or the page would be laid out anew for each.
  const all = [...shown].flatMap((element) => standings.get(element) ?? [])
  all.forEach(look)
  all.forEach(mark)
}

function look(standing: Standing): void {
  const { x, y, height } = standing.element.getBoundingClientRect()
  // A clock that ticks beside it may push it by a few pixels.
  if (Math.hypot(x - standing.x, y - standing.y) <= height / 2) return
  const now = performance.now()
  Object.assign(standing, { x, y })
  // Whoever turns the wheel moves it themselves, and looks on.
  if (now - rolledAt > ROLLING_MS) standing.placedAt = now
}

function mark({ element, placedAt }: Standing): void {
  element.toggleAttribute('data-fresh', isWatching && performance.now() - placedAt < STANDING_MS)
}

function passOn<Shown>(ref: Ref<Shown> | undefined, element: Shown): () => void {
  if (typeof ref === 'function') return ref(element) ?? (() => void ref(null))
  if (ref) ref.current = element
  return () => {
    if (ref) ref.current = null
  }
}
