import { CaptureUpdateAction, FONT_FAMILY, restoreElements } from '@excalidraw/excalidraw'
import type { ExcalidrawElement, ExcalidrawTextElement } from '@excalidraw/excalidraw/element/types'
import type { ExcalidrawImperativeAPI } from '@excalidraw/excalidraw/types'
import { mended } from './shapes'
import { offCentre } from './sharedShapes'

// How much of what a text grows by goes to its left, or above it.
const SHARES: Partial<Record<string, number>> = { center: 0.5, middle: 0.5, right: 1, bottom: 1 }

const examined = new WeakSet<ExcalidrawElement>()

/** An agent can't measure what it writes, and the whiteboard draws a text only as far as its size reaches. */
export async function showTextsWhole(board: ExcalidrawImperativeAPI): Promise<void> {
  const isNew = (shape: ExcalidrawElement) => shape.type === 'text' && !shape.isDeleted && !examined.has(shape)
  await Promise.all(board.getSceneElements().filter(isNew).map(loadFont))
  const all = board.getSceneElementsIncludingDeleted()
  const shapes = new Map(all.map((shape) => [shape.id, shape]))
  const elements = all.map((shape) => {
    if (shape.type !== 'text' || !isNew(shape)) return shape
    examined.add(shape)
    const fitted = fittedText(shape, shapes.get(shape.containerId ?? ''))
    return fitted ? { ...fitted, ...mended(shape) } : shape
  })
  if (elements.some((shape, index) => shape !== all[index]))
    board.updateScene({ elements, captureUpdate: CaptureUpdateAction.NEVER })
}

async function loadFont(shape: ExcalidrawElement): Promise<void> {
  if (shape.type !== 'text') return
  const [name] = Object.entries(FONT_FAMILY).find(([, family]) => family === shape.fontFamily) ?? []
  if (name) await document.fonts.load(`16px "${name}"`, shape.text).catch(() => [])
}

/** Only where some of its words don't show: people's texts have been measured, maybe with another font. */
function fittedText<Text extends ExcalidrawTextElement>(text: Text, box: ExcalidrawElement | undefined) {
  const { originalText, fontSize, textAlign, verticalAlign } = text
  const [fitted] = restoreElements([{ ...text, text: originalText }, ...(box ? [box] : [])], null, {
    refreshDimensions: true,
    repairBindings: true,
  })
  if (fitted?.type !== 'text') return undefined
  const [wider, higher] = [fitted.width - text.width, fitted.height - text.height]
  if (Math.max(wider, higher) < fontSize / 2) return undefined
  const x = text.x - wider * (SHARES[textAlign] ?? 0)
  const y = text.y - higher * (SHARES[verticalAlign] ?? 0)
  const { width, height } = fitted
  const whole = { ...text, x, y, text: fitted.text, width, height }
  const [right, down] = offCentre(whole, box)
  return { ...whole, x: textAlign === 'center' ? x - right : x, y: verticalAlign === 'middle' ? y - down : y }
}
