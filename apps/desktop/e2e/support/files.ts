import type { CanvasShape } from '@varlo/backend/lib/canvasShapes'
import type { Locator, Page } from 'playwright-core'
import { openBoard } from './controls'

export async function openFiles(page: Page, project: string): Promise<void> {
  await openBoard(page, project)
  await page.getByRole('tab', { name: 'Files' }).click()
}

export function fileRow(page: Page, name: string): Locator {
  return page.getByRole('navigation', { name: 'Files' }).getByTitle(name, { exact: true })
}

export function docText(page: Page): Locator {
  return page.getByRole('textbox', { name: 'Doc', exact: true })
}

/** Drags with the whiteboard's tool of that key, between two points of the canvas's box. */
export async function drawOnCanvas(page: Page, tool: string, [x, y]: [number, number], [toX, toY]: [number, number]) {
  const canvas = page.locator('canvas.interactive')
  const box = (await canvas.boundingBox()) ?? { x: 0, y: 0 }
  await page.locator('.excalidraw-container').press(tool)
  await page.mouse.move(box.x + x, box.y + y)
  await page.mouse.down()
  await page.mouse.move(box.x + toX, box.y + toY, { steps: 4 })
  await page.mouse.up()
}

/** In drawing order, removed ones too. Asked of the whiteboard's own component: equal shapes differ by a few pixels. */
export function shapesOnCanvas(page: Page): Promise<CanvasShape[]> {
  return page.locator('.excalidraw-container').evaluate((element) => {
    let fiber = Object.entries(element).find(([key]) => key.startsWith('__reactFiber'))?.[1]
    while (!fiber.stateNode?.scene) fiber = fiber.return
    return fiber.stateNode.scene.getElementsIncludingDeleted()
  })
}

export function rectangle(id: string, x: number, y: number, more = {}) {
  return { id, type: 'rectangle', x, y, width: 60, height: 40, version: 1, versionNonce: 1, seed: 1, ...more }
}

export async function pastePicture(box: Locator, name: string, bytes: Buffer): Promise<void> {
  await box.evaluate(
    (element, [fileName, content]) => {
      const clipboardData = new DataTransfer()
      clipboardData.items.add(new File([new Uint8Array(content)], fileName, { type: 'image/png' }))
      element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    },
    [name, [...bytes]] as const,
  )
}
