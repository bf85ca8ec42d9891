/**
 * A console takes a line feed for Ctrl+J, so a command that ends with one would never run. Alone it may be just that key,
 * which somebody pressed.
 */
export function consoleKeys(typed: string): string {
  return typed.replace(/^\n+|\r?\n/g, (lineEnd, place) => (place === 0 && lineEnd.startsWith('\n') ? lineEnd : '\r'))
}
