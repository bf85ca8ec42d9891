import type { Page } from 'playwright-core'

/** As if the computer had slept for that long, or nobody had touched the window. No timer of the page runs sooner. */
export function passMinutes(page: Page, minutes: number): Promise<void> {
  return page.evaluate((ms) => {
    const now = Date.now
    Date.now = () => now() + ms
  }, minutes * 60_000)
}
