import type { Page } from 'playwright-core'

/** The texts of those elements that React made or drew again while `change` ran. */
export async function redrawnDuring(page: Page, selector: string, change: () => Promise<unknown>): Promise<string[]> {
  // React keeps an element's properties on it, and puts new ones there whenever its component has drawn.
  const findRedrawn = await page.evaluateHandle((all) => {
    const elements = () => [...document.querySelectorAll(all)]
    const propsOf = (element: Element) => Object.entries(element).find(([key]) => key.startsWith('__reactProps'))?.[1]
    const before = new Set(elements().map(propsOf))
    return () => elements().flatMap((element) => (before.has(propsOf(element)) ? [] : [element.textContent]))
  }, selector)
  await change()
  return findRedrawn.evaluate((find) => find())
}
