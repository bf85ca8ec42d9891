import { type RefObject, useEffect, useEffectEvent, useState } from 'react'

export type FocusTarget = HTMLElement | RefObject<HTMLElement | null> | null

/** When the component goes, gives the focus to `target`, else back to where it was when the component came. */
export function useReturnFocus(target?: FocusTarget): void {
  const [firstOpener] = useState(findOpener)
  const readTarget = useEffectEvent(() => (target instanceof HTMLElement ? target : target?.current))

  useEffect(() => {
    // When one dialog replaces another, the opener went with the old one, which has just handed the focus back.
    const opener = firstOpener?.isConnected ? firstOpener : findOpener()
    // The opener may go meanwhile, as the row does that this has removed. Tab must then not start behind its dialog.
    const dialogAround = opener?.closest('[role="dialog"]')
    return () => {
      const element = [readTarget() ?? opener, dialogAround].find((candidate) => candidate?.isConnected)
      if (element instanceof HTMLElement) element.focus({ preventScroll: true })
    }
  }, [firstOpener])
}

// A menu closes under whatever its item opens, so the menu's button counts as the opener.
function findOpener(): Element | null {
  const menuId = document.activeElement?.closest('[role="menu"]')?.id
  return (menuId && document.querySelector(`[aria-controls="${menuId}"]`)) || document.activeElement
}
