const KEPT_MS = 5000

let region: HTMLElement | undefined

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

function addRegion(): HTMLElement {
  const element = document.createElement('div')
  element.className = 'unseen'
  element.setAttribute('aria-live', 'polite')
  return document.body.appendChild(element)
}
