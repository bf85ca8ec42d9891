const DEVICE = /^(con(in\$|out\$)?|prn|aux|nul|(com|lpt)[\d¹²³]) *(\.|$)/i

/**
 * Windows drops dots and blanks at the end of a file's name, and takes some names for devices: what is saved under one
 * can't be opened again. Nothing is left of a name without anything else.
 */
export function savableName(name: string, platform = process.platform): string {
  const kept = name.replace(/(?<![. ])[. ]+$/, '')
  // An agent will hand the name to cmd, which replaces `%name%` in any quotes, and the value may end them.
  const plain = platform === 'win32' ? kept.replaceAll('%', '_') : kept
  return DEVICE.test(plain) ? `_${plain}` : plain
}
