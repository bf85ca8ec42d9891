const CONTROLS = 'a[href], :is(button, input, select, textarea):not(:disabled), [tabindex]'

const PREFERENCES = [
  '[data-dialog-initial-focus]',
  'input, select, textarea, [role="combobox"]',
  '[data-variant="primary"]',
  ':not([data-dialog-close])',
  '*',
]

/** The control in a dialog that a person most likely wants first. */
export function firstControl(box: HTMLElement): HTMLElement {
  const controls = [...box.querySelectorAll<HTMLElement>(CONTROLS)].filter(isUsable)
  const matches = PREFERENCES.map((selector) => controls.find((control) => control.matches(selector)))
  return matches.find(Boolean) ?? box
}

function isUsable(control: HTMLElement): boolean {
  return (
    control.tabIndex >= 0 &&
    !control.matches(':disabled') &&
    !control.closest('[inert], [aria-hidden="true"]') &&
    control.getClientRects().length > 0
  )
}
