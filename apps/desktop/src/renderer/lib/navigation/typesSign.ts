const isMac = navigator.platform.includes('Mac')

/** Whether a key types a letter or another sign, rather than being a shortcut. */
export function typesSign(event: KeyboardEvent): boolean {
  const { key, metaKey, ctrlKey, altKey } = event
  if ([...key].length !== 1 || metaKey) return false
  // Signs such as @ need AltGr on many keyboards, and Option on a Mac.
  return event.getModifierState('AltGraph') || !(ctrlKey || (altKey && !isMac))
}
