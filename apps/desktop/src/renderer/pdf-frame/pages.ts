import type { PDFDocumentProxy, PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'

const MAX_WIDTH = 900
const MIN_WIDTH = 120
const SIDES = 36
const DRAW_AHEAD = '800px 0px'

/** Gives every page its box at once, and its picture only when it comes near. */
export async function layOutPages(pdf: PDFDocumentProxy, container: HTMLElement): Promise<HTMLElement[]> {
  const width = Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, document.documentElement.clientWidth - SIDES))
  const boxes: HTMLElement[] = []
  for (let number = 1; number <= pdf.numPages; number++) {
    const page = await pdf.getPage(number)
    const scale = width / page.getViewport({ scale: 1 }).width
    const box = pageBox(number, page.getViewport({ scale }))
    container.append(box)
    boxes.push(box)
    // A page that can't be drawn stays blank.
    whenNear(box, () => drawPage(page, scale, box).catch(() => {}))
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

function whenNear(box: HTMLElement, draw: () => void): void {
  const observer = new IntersectionObserver(
    (entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return
      observer.disconnect()
      draw()
    },
    // In a frame of another origin the margin counts only when the root is named.
    { root: document, rootMargin: DRAW_AHEAD },
  )
  observer.observe(box)
}

async function drawPage(page: PDFPageProxy, scale: number, box: HTMLElement): Promise<void> {
  const viewport = page.getViewport({ scale: scale * (devicePixelRatio || 1) })
  const canvas = document.createElement('canvas')
  canvas.width = Math.floor(viewport.width)
  canvas.height = Math.floor(viewport.height)
  box.prepend(canvas)
  await page.render({ canvas, viewport }).promise
  box.dataset.drawn = ''
}
