import { type MouseEvent, type Ref, useEffect } from 'react'
import { useWork } from '../lib/react/oneAtATime'
import { announce } from '../lib/signals/announce'
import { countsForGood, useStanding } from './standing'

const ANNOUNCE_AFTER_MS = 1000

export interface PressProps {
  /**
   * It allows, denies, removes, dismisses or leaves, and has no Undo, so a hasty press doesn't count. Buttons find out by
   * themselves from their look and their first word.
   */
  forGood?: boolean
  /** While a promise that this returns is under way, the button is pending. */
  onClick?: (event: MouseEvent<HTMLButtonElement>) => unknown
  /** For work that the button didn't start by its own click, such as a form's submission. */
  pending?: boolean
  /** Announced when the work takes longer than a second. */
  pendingText?: string
}

/** A pending button ignores presses but isn't disabled: that would take the keyboard's focus from it. */
export function usePress({
  onClick,
  pending = false,
  pendingText = 'Loading',
  forGood = false,
  ref,
}: PressProps & { ref?: Ref<HTMLButtonElement> }) {
  const { isStarted, isBusy, follow } = useWork()
  const isPending = pending || isBusy

  useEffect(() => {
    if (!isPending) return
    const timer = setTimeout(() => announce(pendingText), ANNOUNCE_AFTER_MS)
    return () => clearTimeout(timer)
  }, [isPending, pendingText])

  async function press(event: MouseEvent<HTMLButtonElement>) {
    if (pending || isStarted.current || (forGood && !countsForGood(event))) return event.preventDefault()
    const work = onClick?.(event)
    if (work instanceof Promise) await follow(work)
  }

  return { ref: useStanding(forGood, ref), onClick: press, 'aria-busy': isPending || undefined }
}
