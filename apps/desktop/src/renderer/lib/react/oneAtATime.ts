import { useCallback, useRef, useState } from 'react'

type Alone = <Result>(task: () => Promise<Result>) => Promise<Result | undefined>

/** Runs a task unless one is under way, and tells whether one is. A task that is left out resolves to nothing. */
export function useOneAtATime(): [alone: Alone, isBusy: boolean] {
  // The state alone would let a second press through before the next drawing.
  const isRunning = useRef(false)
  const [isBusy, setBusy] = useState(false)

  const alone = useCallback<Alone>(async (task) => {
    if (isRunning.current) return undefined
    isRunning.current = true
    setBusy(true)
    try {
      return await task()
    } finally {
      isRunning.current = false
      setBusy(false)
    }
  }, [])

  return [alone, isBusy]
}
