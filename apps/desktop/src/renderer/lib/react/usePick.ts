import { useLayoutEffect, useRef } from 'react'

/**
 * For a choice that saves at once. What is shown can be picked again as long as the room may not have answered the last
 * pick: whoever pressed the wrong one presses the right one at once.
 */
export function usePick<Value>(shown: Value, onPick: (picked: Value) => void): (picked: Value) => void {
  const isUnanswered = useRef(false)
  useLayoutEffect(() => {
    isUnanswered.current = false
  }, [shown])
  return (picked) => {
    if (picked === shown && !isUnanswered.current) return
    isUnanswered.current = picked !== shown
    onPick(picked)
  }
}
