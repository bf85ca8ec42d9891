import { CaptureUpdateAction, FONT_FAMILY, restoreElements } from '@excalidraw/excalidraw'
import type { ExcalidrawElement, ExcalidrawTextElement } from '@excalidraw/excalidraw/element/types'
import type { ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types'
import { sameValue } from '../../../lib/react/sameValue'
import { mended } from './shapes'

// The whiteboard rounds.
const MAX_OFF_CENTRE = 3
// How much of what a text grows by goes to its left, or above it.
const SHARES: Partial<Record<string, number>> = { center: 0.5, middle: 0.5, right: 1, bottom: 1 }

type Size = Pick<ExcalidrawElement, 'width' | 'height'>

const FONT_NAMES = new Map<number, string>(Object.entries(FONT_FAMILY).map(([name, family]) => [family, name]))
const ruler = document.createElement('canvas').getContext('2d')
const examined = new WeakSet<ExcalidrawElement>()

/** A box and its label are two shapes, of which each may come from someone else. */
export function centreLabels(elements: readonly ExcalidrawElement[], changed: ReadonlyMap<string, unknown>): void {
  const shapes = new Map(elements.map((shape) => [shape.id, shape]))
  for (const label of elements) {
    if (label.type !== 'text' || label.textAlign !== 'center' || label.verticalAlign !== 'middle') continue
    const box = shapes.get(label.containerId ?? '')
    // An arrow's label goes by its line.
    if (!box || box.type === 'arrow' || !(changed.has(label.id) || changed.has(box.id))) continue
    const { x, y } = middleOf(box, label)
    if (Math.hypot(label.x - x, label.y - y) > MAX_OFF_CENTRE) Object.assign(label, { x, y }, mended(label))
  }
}

function middleOf(box: ExcalidrawElement, { width, height }: Size) {
  return { x: box.x + (box.width - width) / 2, y: box.y + (box.height - height) / 2 }
}

/** An agent can't measure what it writes, and the whiteboard draws a text only as far as its size reaches. */
export async function showTextsWhole(board: ExcalidrawImperativeAPI): Promise<void> {
  const isNew = (shape: ExcalidrawElement) => shape.type === 'text' && !shape.isDeleted && !examined.has(shape)
  await loadFonts(board.getSceneElements().filter(isNew))
  const all = board.getSceneElementsIncludingDeleted()
  const shapes = new Map(all.map((shape) => [shape.id, shape]))
  const elements = all.map((shape) => {
    if (shape.type !== 'text' || !isNew(shape)) return shape
    examined.add(shape)
    const fitted = isCut(shape) && fittedText(shape, shapes.get(shape.containerId ?? ''))
    // Some stay cut, such as a letter wider than the text was made.
    return fitted && !sameValue(fitted, shape) ? { ...fitted, ...mended(shape) } : shape
  })
  if (elements.some((shape, index) => shape !== all[index]))
    board.updateScene({ elements, captureUpdate: CaptureUpdateAction.NEVER })
}

/** Measured in another font, a text would get another size. */
async function loadFonts(shapes: readonly ExcalidrawElement[]): Promise<void> {
  const loads = [...FONT_NAMES].map(([family, name]) => {
    const texts = shapes.flatMap((shape) => (shape.type === 'text' && shape.fontFamily === family ? [shape.text] : []))
    return texts.length > 0 && document.fonts.load(`16px "${name}"`, texts.join(''))
  })
  await Promise.allSettled(loads)
}

/** People's texts have been measured, maybe with another font: less than half a letter doesn't show. */
function isCut({ text, fontFamily, fontSize, lineHeight, width, height }: ExcalidrawTextElement): boolean {
  if (!ruler) return false
  ruler.font = `${fontSize}px "${FONT_NAMES.get(fontFamily)}"`
  const lines = text.split('\n')
  const widest = Math.max(...lines.map((line) => ruler.measureText(line).width))
  return Math.max(widest - width, lines.length * lineHeight * fontSize - height) > fontSize / 2
}

function fittedText<Text extends ExcalidrawTextElement>(text: Text, box: ExcalidrawElement | undefined) {
  const { originalText, textAlign, verticalAlign } = text
  // An agent may have changed only the one of them that shows.
  const words = withoutBlanks(text.text) === withoutBlanks(originalText) ? originalText : text.text
  const [fitted] = restoreElements([{ ...text, text: words }, ...(box ? [box] : [])], null, {
    refreshDimensions: true,
    repairBindings: true,
  })
  if (fitted?.type !== 'text') return undefined
  const { width, height } = fitted
  const middle = box && box.type !== 'arrow' ? middleOf(box, fitted) : undefined
  const x = textAlign === 'center' && middle ? middle.x : text.x - (width - text.width) * (SHARES[textAlign] ?? 0)
  const y =
    verticalAlign === 'middle' && middle ? middle.y : text.y - (height - text.height) * (SHARES[verticalAlign] ?? 0)
  return { ...text, x, y, text: fitted.text, width, height }
}

function withoutBlanks(text: string): string {
  return text.replace(/\s+/g, '')
}
