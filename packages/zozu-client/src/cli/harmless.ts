/** For texts that other people had a part in: a terminal would obey their escape sequences. */
export function harmless(text: string): string {
  return text.replace(
    /\r(?!\n)|[^\P{Cc}\r\n\t]/gu,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
}
