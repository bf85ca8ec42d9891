import { extname } from 'node:path'
import { fileURLToPath } from 'node:url'
import { resolveExecutable } from '@varlo/bridge/platform'
import { type Browser, type BrowserContextOptions, chromium, type Page } from 'playwright-core'
import { build } from 'vite'
import { vi } from 'vitest'
import windowConfig from '../../vite.config'

const PAGE = fileURLToPath(new URL('../../src/renderer/samples/index.html', import.meta.url))
const ORIGIN = 'https://samples.test'
const TYPES: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css' }

let files: Promise<Map<string, Buffer>> | undefined

/** The samples need neither the app nor a room, so a plain browser shows them. */
export function startBrowser(): Promise<Browser> {
  return chromium.launch({ executablePath: resolveExecutable('chromium') })
}

export async function openSamples(browser: Browser, options?: BrowserContextOptions): Promise<Page> {
  files ??= buildSamples()
  const built = await files
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 }, ...options })
  await page.route(`${ORIGIN}/**`, (route) => {
    const name = new URL(route.request().url()).pathname.slice(1)
    const body = built.get(name)
    return route.fulfill({ status: body ? 200 : 404, contentType: TYPES[extname(name)], body })
  })
  await page.goto(`${ORIGIN}/samples/index.html`)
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

/** The app doesn't ship the samples, so they are built here, in memory. */
async function buildSamples(): Promise<Map<string, Buffer>> {
  // Else Vite would take React's development build, which is slower than the app's.
  vi.stubEnv('NODE_ENV', 'production')
  const config = windowConfig({ command: 'build', mode: 'production' })
  const result = await build({
    ...config,
    configFile: false,
    logLevel: 'warn',
    build: { ...config.build, write: false, rolldownOptions: { input: PAGE } },
  }).finally(vi.unstubAllEnvs)
  const output = 'output' in result ? result.output : []
  return new Map(output.map((file) => [file.fileName, Buffer.from(file.type === 'chunk' ? file.code : file.source)]))
}
