// In a message box Enter both picks a suggestion and sends. A press that has picked must not also send.
let isDown = false
let isLatched = false

/** Holds back the Enter that is down now. After a pick with Tab, Space or a click it does nothing. */
export function latchEnter(): void {
  if (isDown) isLatched = true
}

export function enterLatched(): boolean {
  return isLatched
}

function press(): void {
  isDown = true
}

function release(): void {
  isDown = false
  isLatched = false
}

window.addEventListener('keydown', (event) => event.key === 'Enter' && press(), { capture: true })
window.addEventListener('keyup', (event) => event.key === 'Enter' && release(), { capture: true })
// A key let go while the window is in the background sends no key-up.
window.addEventListener('blur', release)
