/** The start of a text, up to `most` UTF-16 units. It never ends in half a character, which the room can't store. */
export function cutWhole(text: string, most: number): string {
  return text.slice(0, most).replace(/\p{Surrogate}$/u, '')
}
