export interface Replacement {
  start: number
  length: number
  node: Node
}

/** Puts nodes in place of stretches of text. Attributes are never looked at, so no mark can land inside one. */
export function replaceInText(root: DocumentFragment, find: (text: Text) => Replacement[]): void {
  for (const text of textNodes(root)) {
    const replacements = find(text)
    if (replacements.length === 0) continue
    const parts: (Node | string)[] = []
    let copiedTo = 0
    for (const { start, length, node } of replacements) {
      parts.push(text.data.slice(copiedTo, start), node)
      copiedTo = start + length
    }
    text.replaceWith(...parts, text.data.slice(copiedTo))
  }
}

/** Each match for which `make` has a node. */
export function matchesIn(text: Text, pattern: RegExp, make: (written: string) => Node | undefined): Replacement[] {
  return [...text.data.matchAll(pattern)].flatMap(({ 0: written, index }) => {
    const node = make(written)
    return node ? [{ start: index, length: written.length, node }] : []
  })
}

export function element(tag: string, text: string, attributes: Record<string, string>): HTMLElement {
  const made = document.createElement(tag)
  made.textContent = text
  for (const [name, value] of Object.entries(attributes)) made.setAttribute(name, value)
  return made
}

function textNodes(root: DocumentFragment): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const found: Text[] = []
  while (walker.nextNode()) if (walker.currentNode instanceof Text) found.push(walker.currentNode)
  return found
}
