/**
 * Brings the last children of `parent` from what was made `before` to what is made `now`. A node whose words stay or grow
 * stays itself, and with it a selection, a press and what the reader has unfolded.
 */
export function updateNodes(parent: Element, before: ChildNode[], now: ChildNode[]): void {
  const shown = before.length > 0 ? [...parent.childNodes].slice(-before.length) : []
  for (const [index, node] of now.entries()) {
    const [known, was] = [shown[index], before[index]]
    if (known && was) update(known, was, node)
    else parent.append(document.importNode(node, true))
  }
  for (const surplus of shown.slice(now.length)) surplus.remove()
}

function update(shown: ChildNode, before: ChildNode, now: ChildNode): void {
  if (before.isEqualNode(now)) return
  const isSameTag = before.cloneNode().isEqualNode(now.cloneNode())
  if (shown instanceof Text && now instanceof Text) replaceEnd(shown, now.data)
  else if (shown instanceof Element && isSameTag && shown.childNodes.length === before.childNodes.length) {
    updateNodes(shown, [...before.childNodes], [...now.childNodes])
  } else shown.replaceWith(document.importNode(now, true))
}

/** Not all of the text: a selection would end where it is replaced. */
function replaceEnd(text: Text, words: string): void {
  let start = 0
  while (start < text.length && text.data[start] === words[start]) start++
  text.replaceData(start, text.length - start, words.slice(start))
}
