import { isFocusResting } from '../lib/navigation/keepFocus'

const CLOSING = '[data-slot$="-content"][data-closed]'

/**
 * The `finalFocus` of a panel or list that was opened with the mouse out of this text field: the person goes on there,
 * unless they have pressed something else while it closed.
 */
export function backToField(field: HTMLElement) {
  return () => {
    if (!isFocusResting() && !document.activeElement?.closest(CLOSING)) return false
    return field.isConnected ? field : true
  }
}
