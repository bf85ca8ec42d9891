const KEPT_MS = 5000

let region: HTMLElement | undefined

/** Says something to assistive technology alone. */
export function announce(text: string): void {
  if (!region?.isConnected) region = addRegion()
  const line = document.createElement('p')
  line.textContent = text
  region.append(line)
  setTimeout(() => line.remove(), KEPT_MS)
}

function addRegion(): HTMLElement {
  const element = document.createElement('div')
  element.className = 'unseen'
  element.setAttribute('aria-live', 'polite')
  return document.body.appendChild(element)
}
