import type { Page } from 'playwright-core'

/** Starts watching an element for a text. The function that it gives waits for the time of the paint that shows it. */
export async function whenPainted(page: Page, selector: string, text: string): Promise<() => Promise<number>> {
  const watch = await page.evaluateHandle(
    ({ place, wanted }) => ({
      at: new Promise<number>((resolve, reject) => {
        setTimeout(() => reject(new Error(`"${wanted}" never showed.`)), 30_000)
        const changes = new MutationObserver(() => {
          if (!document.querySelector(place)?.textContent.includes(wanted)) return
          changes.disconnect()
          // A task that is set in a frame runs after its paint.
          requestAnimationFrame(() => setTimeout(() => resolve(performance.timeOrigin + performance.now())))
        })
        changes.observe(document.body, { childList: true, subtree: true })
      }),
    }),
    { place: selector, wanted: text },
  )
  return () => watch.evaluate(({ at }) => at)
}
