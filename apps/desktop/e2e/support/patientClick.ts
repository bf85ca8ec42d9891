import type { Locator, Page } from 'playwright-core'

const patient = new WeakSet<object>()

/**
 * What does something for good lets the pointer pass until it has stood still for a moment. Playwright takes it for
 * covered then, and scrolls it about until it can be reached, so that it never stands still. Here a click first brings
 * it into sight, and waits.
 */
export function clickPatiently(page: Page): void {
  const locators: Pick<Locator, 'click'> = Object.getPrototypeOf(page.locator('body'))
  if (patient.has(locators)) return
  patient.add(locators)
  const { click } = locators
  locators.click = async function (this: Locator, options) {
    await this.evaluate(standStill, undefined, { timeout: options?.timeout })
    await click.call(this, options)
  }
}

async function standStill(element: Element & { scrollIntoViewIfNeeded?: () => void }): Promise<void> {
  if (!element.closest('button')) return
  const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
  const { x, y } = element.getBoundingClientRect()
  element.scrollIntoViewIfNeeded?.()
  const placed = element.getBoundingClientRect()
  // The window looks ten times a second for what has moved. One such button may have made way for another just now.
  const isForGood = element.closest('[data-variant=danger], [data-variant=destroy]')
  if (isForGood || placed.x !== x || placed.y !== y) await sleep(300)
  while (element.isConnected && element.closest('[data-fresh]')) await sleep(50)
}
