import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'

const PARKED_MS = 10_000

/** Whether the pointer is at work over an element. One that only lies there holds up nothing. */
export function usePointerAtWork() {
  const [isAtWork, setAtWork] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(timer.current), [])

  function rest() {
    clearTimeout(timer.current)
    setAtWork(false)
  }

  function work() {
    clearTimeout(timer.current)
    timer.current = setTimeout(rest, PARKED_MS)
    setAtWork(true)
  }

  return { isAtWork, pointer: { onPointerMove: work, onPointerLeave: rest } }
}

/** The list as it is now; while it is held, what `keep` makes of it and of what was shown last of the same `subject`. */
export function useKeptPlaces<List>(
  now: List,
  keep: (before: List, now: List) => List,
  { isHeld, subject }: { isHeld: boolean; subject: string },
): List {
  const last = useRef({ subject, shown: now })
  const shown = useMemo(
    () => (isHeld && last.current.subject === subject ? keep(last.current.shown, now) : now),
    [now, keep, isHeld, subject],
  )
  useLayoutEffect(() => {
    last.current = { subject, shown }
  }, [subject, shown])
  return shown
}
