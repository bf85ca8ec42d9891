import { fileURLToPath } from 'node:url'
import { resolveExecutable } from '@varlo/bridge/platform'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'

const PAGES = fileURLToPath(new URL('../../dist/renderer', import.meta.url))
const ORIGIN = 'https://samples.test'

/** The samples need neither the app nor a room, so a plain browser shows them. */
export function startBrowser(): Promise<Browser> {
  return chromium.launch({ executablePath: resolveExecutable('chromium') })
}

export async function openSamples(browser: Browser, options?: BrowserContextOptions): Promise<Page> {
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 }, ...options })
  await page.route(`${ORIGIN}/**`, (route) => route.fulfill({ path: PAGES + new URL(route.request().url()).pathname }))
  await page.goto(`${ORIGIN}/samples.html`)
  await page.getByRole('tab', { name: 'Pieces' }).waitFor()
  return page
}

/** How many animation frames the page's own code asks for in that time. */
export function framesAskedFor(page: Page, ms: number): Promise<number> {
  return page.evaluate(async (ms) => {
    const ask = window.requestAnimationFrame
    let count = 0
    window.requestAnimationFrame = (callback) => {
      count++
      return ask(callback)
    }
    await new Promise((done) => setTimeout(done, ms))
    window.requestAnimationFrame = ask
    return count
  }, ms)
}
