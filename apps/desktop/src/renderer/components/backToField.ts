import { isFocusResting } from '../lib/navigation/keepFocus'

const CLOSING = '[data-slot$="-content"][data-closed]'

/**
 * The `finalFocus` of a panel or list after which the person goes on in this text field, as when they opened it with the
 * mouse while they wrote. Not if they have pressed something else while it closed.
 */
export function backToField(field: HTMLElement) {
  return () => {
    if (!isFocusResting() && !document.activeElement?.closest(CLOSING)) return false
    return field.isConnected ? field : true
  }
}
