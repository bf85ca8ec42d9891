/** For a box that opens with text, which the person goes on with. Else the next word would stand before it. */
export function caretToEnd(box: HTMLInputElement | HTMLTextAreaElement | null): void {
  box?.setSelectionRange(box.value.length, box.value.length)
}
