const DEVICE = /^(con(in\$|out\$)?|prn|aux|nul|(com|lpt)[\d¹²³]) *(\.|$)/i

/**
 * Windows drops dots and blanks at the end of a file's name, and takes some names for devices: what is saved under one
 * can't be opened again. Nothing is left of a name without anything else.
 */
export function savableName(name: string): string {
  const kept = name.replace(/(?<![. ])[. ]+$/, '')
  return DEVICE.test(kept) ? `_${kept}` : kept
}
