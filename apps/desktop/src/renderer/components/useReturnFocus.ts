import { type RefObject, useEffect, useEffectEvent, useState } from 'react'
import { isWriterCutOff, restFocusOn } from '../lib/navigation/keepFocus'
import { fieldInUse, fieldLeftByMouse } from '../lib/navigation/keepWriting'
import { shownView } from '../lib/navigation/shownView'

/** A function is asked at the end. */
export type FocusTarget = HTMLElement | RefObject<HTMLElement | null> | (() => HTMLElement | null) | null

/**
 * When the component goes, gives the focus to `target`, else back to where it was when the component came. But whoever
 * was led to another view meanwhile, as to what they have made, goes on there: the next words would press the button
 * that makes one more.
 */
export function useReturnFocus(target?: FocusTarget): void {
  const [firstOpener] = useState(findOpener)
  const [firstView] = useState(() => shownView().route)
  const readTarget = useEffectEvent(() => {
    if (typeof target === 'function') return target()
    return target instanceof HTMLElement ? target : target?.current
  })

  useEffect(() => {
    // When one dialog replaces another, the opener went with the old one, which has just handed the focus back.
    const opener = firstOpener?.isConnected ? firstOpener : findOpener()
    // The opener may go meanwhile, as the row does that this has removed. Tab must then not start behind its dialog.
    const dialogAround = opener?.closest('[role="dialog"]')
    return () => {
      if (isWriterCutOff()) return
      const { route, element: view } = shownView()
      // A message box that came under a dialog has left the focus to that.
      const start = view?.querySelector('.composer textarea') ?? view
      const places = [readTarget(), route === firstView ? opener : start, dialogAround]
      const place = places.find((candidate) => candidate?.isConnected)
      if (!(place instanceof HTMLElement)) return
      place.focus({ preventScroll: true })
      const isControl = place.matches('a, button, input, select, textarea')
      if (document.activeElement !== place && !isControl) restFocusOn(place)
    }
  }, [firstOpener, firstView])
}

function findOpener(): Element | null {
  // Whoever opened it with the mouse while they wrote goes on in their text: the next space would open it again.
  const field = fieldInUse() ?? fieldLeftByMouse()
  if (field) return field
  // A menu closes under whatever its item opens, so what the menu was opened from counts as the opener.
  const menuId = document.activeElement?.closest('[role="menu"]')?.id
  return (menuId && document.querySelector(`[aria-controls="${menuId}"]`)) || document.activeElement
}
