import { type RefObject, useLayoutEffect, useRef } from 'react'

/** True while the dialog is shown. An answer that comes after it has closed must open and close nothing. */
export function useDialogLifetime(): RefObject<boolean> {
  const isShown = useRef(false)
  useLayoutEffect(() => {
    isShown.current = true
    return () => {
      isShown.current = false
    }
  }, [])
  return isShown
}
