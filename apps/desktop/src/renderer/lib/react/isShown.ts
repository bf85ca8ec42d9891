import { type RefObject, useLayoutEffect, useRef } from 'react'

/** False once the component has gone. An answer that comes later must close nothing that was opened since. */
export function useIsShown(): RefObject<boolean> {
  const isShown = useRef(true)
  useLayoutEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])
  return isShown
}
