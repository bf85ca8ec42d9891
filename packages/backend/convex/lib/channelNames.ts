export const MAX_NAME_LENGTH = 80
// What can't be seen and only joins or shapes its neighbours, and the mark that makes an emoji of a digit.
const NOT_WRITTEN = /(?=\p{Default_Ignorable_Code_Point})\P{L}|\u20e3/gu

/** The same for each way of writing one channel's name, also with its "#". */
export function nameKeyOf(name: string): string {
  return tidied(name).toLowerCase()
}

/** A name as the room keeps it. */
export function tidied(typed: string): string {
  // Normalizing takes quadratic time over a run of combining marks.
  return typed
    .trim()
    .slice(0, 10 * MAX_NAME_LENGTH)
    .normalize()
    .replace(NOT_WRITTEN, '')
    .replace(/^#\s*/, '')
    .replace(/\s+/g, '-')
}
