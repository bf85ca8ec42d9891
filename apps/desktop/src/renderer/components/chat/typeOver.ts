/**
 * Puts text into a box as if it was typed, so that Ctrl+Z takes back this and what was typed before: a value set from
 * outside empties the browser's list of steps. Answers whether the browser did it.
 */
export function typeOver(box: HTMLTextAreaElement | null, start: number, end: number, text: string): boolean {
  if (!box || !document.execCommand) return false
  box.focus({ preventScroll: true })
  box.setSelectionRange(start, end)
  return document.execCommand('insertText', false, text)
}
