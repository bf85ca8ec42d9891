import { type RefObject, useCallback, useLayoutEffect, useRef, useState } from 'react'

type Alone = <Result>(task: () => Promise<Result>) => Promise<Result | undefined>

/** Runs a task unless one is under way, and tells whether one is. A task that is left out resolves to nothing. */
export function useOneAtATime(): [alone: Alone, isBusy: boolean] {
  const { isStarted, isBusy, follow } = useWork()
  const alone = useCallback<Alone>(
    async (task) => (isStarted.current ? undefined : follow(task())),
    [isStarted, follow],
  )
  return [alone, isBusy]
}

interface Work {
  /** From its start until its end is drawn. `isBusy` alone would let a second press through before the next drawing. */
  isStarted: RefObject<boolean>
  isBusy: boolean
  follow: <Result>(work: Promise<Result>) => Promise<Result>
}

/** The dialog that the work closes stands there until then, and a double press would start the same again. */
export function useWork(): Work {
  const isStarted = useRef(false)
  const [{ isBusy, ends }, setState] = useState({ isBusy: false, ends: 0 })
  useLayoutEffect(() => {
    isStarted.current = false
  }, [ends])

  const follow = useCallback(async <Result>(work: Promise<Result>) => {
    isStarted.current = true
    setState(({ ends }) => ({ isBusy: true, ends }))
    try {
      return await work
    } finally {
      setState(({ ends }) => ({ isBusy: false, ends: ends + 1 }))
    }
  }, [])
  return { isStarted, isBusy, follow }
}
