import { type PageSpot, type ShownPins, tellApp } from './messages'

export function drawPins(pages: HTMLElement[], { pins, selected, draft }: ShownPins): void {
  for (const old of document.querySelectorAll('.pin')) old.remove()
  for (const pin of pins) {
    const button = addPin(pages, pin, String(pin.n))
    button.title = `Comment ${pin.n}`
    button.toggleAttribute('data-selected', pin.id === selected)
    button.onclick = () => tellApp({ type: 'select', id: pin.id })
  }
  if (draft) Object.assign(addPin(pages, draft, '+').dataset, { draft: '', selected: '' })
}

export function revealPin(pages: HTMLElement[], pin: PageSpot | undefined): void {
  const page = pin && pages[pin.page - 1]
  if (page) scrollTo({ top: page.offsetTop + page.offsetHeight * pin.y - innerHeight / 3, behavior: 'smooth' })
}

/** Nothing for a click beside the pages or on a pin. */
export function spotOfClick({ target, clientX, clientY }: MouseEvent): PageSpot | undefined {
  const page = target instanceof Element && !target.closest('.pin') && target.closest<HTMLElement>('.page')
  if (!page) return undefined
  const { left, top, width, height } = page.getBoundingClientRect()
  const fraction = (part: number, whole: number) => Math.min(1, Math.max(0, part / whole))
  return { page: Number(page.dataset.page), x: fraction(clientX - left, width), y: fraction(clientY - top, height) }
}

function addPin(pages: HTMLElement[], { page, x, y }: PageSpot, text: string): HTMLButtonElement {
  const button = Object.assign(document.createElement('button'), { className: 'pin', textContent: text })
  Object.assign(button.style, { left: `${x * 100}%`, top: `${y * 100}%` })
  pages[page - 1]?.append(button)
  return button
}
