import { isFocusResting } from '../../../lib/navigation/keepFocus'
import { typesSign } from '../../../lib/navigation/typesSign'

// Whoever makes a Doc writes on at once, but its editor opens only when the room has it.

let typed: string[] = []
let life = new AbortController()

/** Until the editor takes it, or the person turns to something else. */
export function keepTyping(): void {
  forgetTyping()
  const untilThen = { capture: true, signal: life.signal }
  window.addEventListener('keydown', keep, untilThen)
  window.addEventListener('focusin', () => isFocusResting() || forgetTyping(), untilThen)
  // While the room is out of reach, the dialog stays, and its field has the focus already.
  window.addEventListener(
    'pointerdown',
    ({ target }) => target instanceof HTMLInputElement && forgetTyping(),
    untilThen,
  )
}

/** Each letter, and a line break for each Enter. */
export function takeTyping(): string[] {
  const taken = typed
  forgetTyping()
  return taken
}

export function forgetTyping(): void {
  typed = []
  life.abort()
  life = new AbortController()
}

function keep(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, repeat } = event
  const isSign = typesSign(event)
  const isOther = !(metaKey || ctrlKey) && (key === 'Enter' || key === 'Backspace')
  if (!isSign && !isOther) return
  event.preventDefault()
  event.stopImmediatePropagation()
  if (key === 'Backspace') typed.pop()
  else if (isSign) typed.push(key)
  // The one that made the Doc may still be down.
  else if (!repeat) typed.push('\n')
}
