const SPACE = /\s/

/** The form in which passages are compared: letter case and spacing don't count. */
export function comparable(text: string): string {
  return folded(text).replace(/\s+/g, ' ').trim()
}

/** The same form, with the index in `text` of the character that each of its code units came from. */
export function comparableIndexed(text: string): { text: string; source: number[] } {
  const source: number[] = []
  let index = 0
  let spaceAt = -1
  for (const character of text) {
    if (SPACE.test(character)) {
      if (spaceAt < 0 && source.length > 0) spaceAt = index
    } else {
      if (spaceAt >= 0) source.push(spaceAt)
      spaceAt = -1
      const length = character < '\x80' ? 1 : folded(character).length
      for (let unit = 0; unit < length; unit++) source.push(index)
    }
    index += character.length
  }
  return { text: comparable(text), source }
}

/** A sigma's small form depends on its neighbours, which a passage may have left behind. */
function folded(text: string): string {
  return text.toLowerCase().replaceAll('ς', 'σ')
}
