const HEIR = '[data-focus-heir]'
const NO_HEIR = '[data-no-focus-heir]'
const REGION = 'main, nav, [role="dialog"], [role="alertdialog"], #root'
// A view that has just opened may still wait for its rows.
const HEIR_WAIT_MS = 3000

/**
 * When the focused control is removed or disabled, and nobody else moves the focus, it goes to the nearest element that
 * is marked `data-focus-heir`, else it rests on what held the control. Never on just any neighbour: the next Enter
 * would press a button that nobody chose. Gives the function that ends this.
 */
export function keepFocus(): () => void {
  let around: HTMLElement[] = []
  let timer: ReturnType<typeof setTimeout> | undefined
  const watcher = new MutationObserver(checkSoon)

  function follow({ target }: FocusEvent): void {
    around = []
    watcher.disconnect()
    for (let at = target instanceof HTMLElement ? target : null; at; at = at.parentElement) {
      around.push(at)
      // Only its own line of ancestors: a terminal changes thousands of other elements a second.
      watcher.observe(at, { childList: true, attributeFilter: ['disabled'] })
    }
  }

  // After a moment, in which a dialog or a view can give the focus to something that it knows better.
  function checkSoon(): void {
    if (!isLost(around[0])) return
    clearTimeout(timer)
    timer = setTimeout(() => isLost(around[0]) && passOn(around))
  }

  document.addEventListener('focusin', follow)
  return () => {
    document.removeEventListener('focusin', follow)
    watcher.disconnect()
    clearTimeout(timer)
  }
}

/** Gives the focus to an element that is no control, for as long as it stays there. Tab goes on inside it. */
export function restFocusOn(holder: HTMLElement, options?: FocusOptions): void {
  if (!holder.hasAttribute('tabindex')) {
    holder.tabIndex = -1
    holder.toggleAttribute('data-focus-rests', true)
    holder.addEventListener('blur', function leave() {
      // It is still the focused one when only the window has lost the focus.
      if (document.activeElement === holder) return
      holder.removeEventListener('blur', leave)
      holder.removeAttribute('tabindex')
      holder.removeAttribute('data-focus-rests')
    })
  }
  holder.focus({ preventScroll: true, ...options })
}

/** Whether no control has the focus, so that what comes may take it. */
export function isFocusResting(): boolean {
  return document.activeElement?.matches('body, [data-focus-rests]') ?? true
}

function isLost(control: HTMLElement | undefined): boolean {
  const { activeElement, body } = document
  if (!control || (activeElement !== body && activeElement !== control)) return false
  return !control.isConnected || control.matches(':disabled')
}

function passOn(around: HTMLElement[]): void {
  const left = around.slice(1).filter((holder) => holder.isConnected && holder.closest(REGION))
  const inRegion = left.slice(0, left.findIndex((holder) => holder.matches(REGION)) + 1)
  // What opened above the page lay in no region of it.
  const holders = inRegion.length > 0 ? inRegion : [...document.querySelectorAll<HTMLElement>('main')]
  const takesHeir = !around.some((holder) => holder.matches(NO_HEIR))
  if (takesHeir && focusHeirIn(holders)) return
  const holder = holders.find((candidate) => candidate.getClientRects().length > 0)
  if (!holder) return
  restFocusOn(holder)
  if (takesHeir) awaitHeirIn(holder)
}

function focusHeirIn(holders: HTMLElement[]): boolean {
  for (const holder of holders) {
    for (const heir of holder.querySelectorAll<HTMLElement>(HEIR)) {
      heir.focus({ preventScroll: true })
      if (document.activeElement === heir) return true
    }
  }
  return false
}

function awaitHeirIn(holder: HTMLElement): void {
  const watcher = new MutationObserver(() => {
    if (document.activeElement !== holder || focusHeirIn([holder])) watcher.disconnect()
  })
  watcher.observe(holder, { childList: true, subtree: true })
  setTimeout(() => watcher.disconnect(), HEIR_WAIT_MS)
}
