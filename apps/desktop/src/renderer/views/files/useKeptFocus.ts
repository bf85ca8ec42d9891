import { type RefObject, useEffect } from 'react'

/** When the control that has the focus leaves `area`, the focus goes to the first of `selector` in it. */
export function useKeptFocus(area: RefObject<HTMLElement | null>, selector: string): void {
  useEffect(() => {
    const box = area.current
    if (!box) return
    let focused: EventTarget | null = null
    const remember = ({ target }: Event) => {
      focused = target instanceof Node && box.contains(target) ? target : null
    }
    const observer = new MutationObserver(() => {
      const hasGone = focused instanceof Element && (!focused.isConnected || focused.matches(':disabled'))
      if (hasGone) box.querySelector<HTMLElement>(selector)?.focus()
    })
    document.addEventListener('focusin', remember)
    observer.observe(box, { subtree: true, childList: true, attributeFilter: ['disabled'] })
    return () => {
      document.removeEventListener('focusin', remember)
      observer.disconnect()
    }
  }, [area, selector])
}
