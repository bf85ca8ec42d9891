import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'

const MAX_WIDTH = 900
const MIN_WIDTH = 120
const SIDES = 36
const DRAW_AHEAD = '800px 0px'
// A picture takes up to 20 MB.
const MAX_FAR_PICTURES = 12

/** Gives every page its box at once, and its picture only when it comes near. */
export async function layOutPages(pdf: PDFDocumentProxy, container: HTMLElement): Promise<HTMLElement[]> {
  // Pages out of sight that still have a picture, in the order in which they left.
  const far = new Map<HTMLElement, PDFPageProxy>()
  const width = Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, document.documentElement.clientWidth - SIDES))
  const boxes: HTMLElement[] = []
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number)
    const scale = width / page.getViewport({ scale: 1 }).width
    const box = pageBox(number, page.getViewport({ scale }))
    container.append(box)
    boxes.push(box)
    watchNearness(box, (isNear) => {
      const hasPicture = box.querySelector('canvas') !== null
      if (isNear) far.delete(box)
      else if (hasPicture) far.set(box, page)
      // A page that can't be drawn stays blank.
      if (isNear && !hasPicture) drawPage(page, scale, box).catch(() => {})
      forgetOldest(far)
    })
  }
  return boxes
}

function pageBox(number: number, { width, height }: { width: number; height: number }): HTMLElement {
  const box = Object.assign(document.createElement('div'), { className: 'page' })
  box.dataset.page = String(number)
  Object.assign(box.style, { width: `${width}px`, height: `${height}px` })
  box.append(Object.assign(document.createElement('span'), { className: 'label', textContent: `Page ${number}` }))
  return box
}

function watchNearness(box: HTMLElement, tell: (isNear: boolean) => void): void {
  const observer = new IntersectionObserver(
    (entries) => tell(entries.at(-1)?.isIntersecting ?? false),
    // In a frame of another origin the margin counts only when the root is named.
    { root: document, rootMargin: DRAW_AHEAD },
  )
  observer.observe(box)
}

function forgetOldest(far: Map<HTMLElement, PDFPageProxy>): void {
  for (const [box, page] of far) {
    if (far.size <= MAX_FAR_PICTURES) return
    far.delete(box)
    box.querySelector('canvas')?.remove()
    delete box.dataset.drawn
    page.cleanup()
  }
}

async function drawPage(page: PDFPageProxy, scale: number, box: HTMLElement): Promise<void> {
  const viewport = page.getViewport({ scale: scale * (devicePixelRatio || 1) })
  const canvas = document.createElement('canvas')
  canvas.width = Math.floor(viewport.width)
  canvas.height = Math.floor(viewport.height)
  box.prepend(canvas)
  await page.render({ canvas, viewport }).promise
  if (canvas.isConnected) box.dataset.drawn = ''
}
