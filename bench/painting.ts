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

/** From the click on a conversation's row until that text has been painted. */
export async function timeToOpen(page: Page, name: string, text: string): Promise<number> {
  const painted = await whenPainted(page, '.row-list', text)
  const clickedAt = await page
    .locator('.sidebar .row:not([role="option"])')
    .filter({ hasText: name })
    .evaluate((row: HTMLElement) => {
      const now = performance.timeOrigin + performance.now()
      row.click()
      return now
    })
  return (await painted()) - clickedAt
}

export async function nextKey(page: Page): Promise<() => Promise<{ pressedAt: number; untilPainted: number }>> {
  const watch = await page.evaluateHandle(() => ({
    key: new Promise<{ pressedAt: number; untilPainted: number }>((resolve) => {
      const time = ({ timeStamp }: Event) => {
        const done = () =>
          resolve({ pressedAt: performance.timeOrigin + timeStamp, untilPainted: performance.now() - timeStamp })
        requestAnimationFrame(() => setTimeout(done))
      }
      window.addEventListener('keydown', time, { once: true, capture: true })
    }),
  }))
  return () => watch.evaluate(({ key }) => key)
}

interface TraceEvent {
  name: string
  pid: number
  tid: number
  /** In microseconds: how long it took, and how long its thread worked. */
  dur?: number
  tdur?: number
}

/** What held the window longest while the work was done. */
export async function longestTask<Result>(page: Page, work: () => Promise<Result>) {
  const browser = page.context().browser()
  await browser?.startTracing(page, { categories: ['toplevel', 'blink.user_timing'] })
  await page.evaluate(() => void performance.mark('window'))
  const result = await work()
  const { traceEvents }: { traceEvents: TraceEvent[] } = JSON.parse(String(await browser?.stopTracing()))
  const thread = traceEvents.find(({ name }) => name === 'window')
  const tasks = traceEvents.filter(({ pid, tid }) => pid === thread?.pid && tid === thread.tid)
  if (tasks.length < 2) throw new Error("The trace doesn't show the window's thread.")
  const longest = (key: 'dur' | 'tdur') => tasks.reduce((most, task) => Math.max(most, task[key] ?? 0), 0) / 1000
  return [{ workMs: longest('tdur'), clockMs: longest('dur') }, result] as const
}
