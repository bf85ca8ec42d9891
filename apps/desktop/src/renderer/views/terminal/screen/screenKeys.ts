import { isLetterKey } from '../../../lib/navigation/isLetterKey'

const CONTROLS = 'button, input, textarea, select, a[href], [tabindex]'

export const KEYS_DESCRIPTION =
  'Control+Tab moves to the next control. Control+Shift+Tab moves back. Tab completes a command.'

/** The few keys that the screen keeps from the program. True when this is one of them. */
export function takeScreenKey(event: KeyboardEvent, isKeyboardOn: boolean): boolean {
  if (!event.ctrlKey || event.altKey || event.metaKey) return false
  // For the driver, plain Control+C interrupts.
  const isCopy = isLetterKey(event, 'c') && (event.shiftKey || !isKeyboardOn)
  if (!isCopy && event.key !== 'Tab') return false
  if (event.type !== 'keydown') return true

  event.preventDefault()
  if (isCopy) document.execCommand('copy')
  else if (event.target instanceof HTMLElement) moveFocus(event.target, event.shiftKey ? -1 : 1)
  return true
}

function moveFocus(from: HTMLElement, step: 1 | -1): void {
  const inView = from.closest('.terminal-view')?.querySelectorAll<HTMLElement>(CONTROLS) ?? []
  const controls = [...inView].filter((control) => control === from || canTakeFocus(control))
  controls.at((controls.indexOf(from) + step) % controls.length)?.focus()
}

function canTakeFocus(control: HTMLElement): boolean {
  return control.tabIndex >= 0 && !control.matches(':disabled') && control.checkVisibility()
}
