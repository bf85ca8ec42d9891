const KEPT_MS = 5000
const MOST_AT_ONCE = 3

let region: HTMLElement | undefined
const heard = new Set<string>()

/** As the window starts: a line that comes together with its region goes unheard. */
export function openRegion(): HTMLElement {
  if (!region?.isConnected) region = addRegion()
  return region
}

/** Says something to assistive technology alone. */
export function announce(text: string): void {
  const line = document.createElement('p')
  line.textContent = text
  openRegion().append(line)
  setTimeout(() => line.remove(), KEPT_MS)
}

/** What came at once. Of more than a few things only the number is said, or they would drown what matters. */
export function announceNews(lines: readonly string[], noun: string): void {
  if (lines.length > MOST_AT_ONCE) announce(`${lines.length} new ${noun}s`)
  else for (const line of lines) announce(line)
}

/** Once for each id: two open views may show the same thing, and a closed one may open again. */
export function isFirstHeard(id: string): boolean {
  const isFirst = !heard.has(id)
  heard.add(id)
  return isFirst
}

function addRegion(): HTMLElement {
  const element = document.createElement('div')
  element.className = 'unseen'
  element.setAttribute('aria-live', 'polite')
  return document.body.appendChild(element)
}
