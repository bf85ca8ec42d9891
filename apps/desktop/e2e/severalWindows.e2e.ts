import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { buildSync } from 'esbuild'
import { chromium, type Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { findBrowser } from '../src/main/shell/presentShell'
import { REPOSITORY } from './support'

const SOURCE = join(REPOSITORY, 'apps/desktop/src/renderer/lib/preferences/unsavedTexts.ts')

/** A browser whose pages have nothing but the unsaved texts. */
async function openBrowser() {
  const { outputFiles } = buildSync({
    entryPoints: [SOURCE],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'unsaved',
  })
  const page = `<script>${outputFiles[0]?.text}</script>`
  const server = createServer((_request, response) => response.setHeader('content-type', 'text/html').end(page))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(async () => {
    await browser.close()
    server.close()
  })
  const context = await browser.newContext()
  return async (prepare?: () => void) => {
    const tab = await context.newPage()
    if (prepare) await tab.addInitScript(prepare)
    await tab.goto(`http://127.0.0.1:${(server.address() as AddressInfo).port}/`)
    return tab
  }
}

const read = (page: Page, member = 'ana') =>
  page.evaluate(`unsaved.openUnsavedTexts().then((texts) => texts.of('${member}').read('general') ?? null)`)

async function write(page: Page, text: string): Promise<void> {
  const act = text === '' ? `remove('general')` : `write('general', '${text}')`
  await page.evaluate(`unsaved.openUnsavedTexts().then((texts) => texts.of('ana').${act})`)
  await page.waitForTimeout(300)
}

it('keeps the words of several windows apart, and hands on those of a window that has gone', async () => {
  const openTab = await openBrowser()
  const first = await openTab()
  await write(first, 'one')
  const second = await openTab()
  expect(await read(second)).toBeNull()
  await write(second, 'two')
  await Promise.all([first.reload(), second.reload()])
  expect([await read(first), await read(second), await read(first, 'ben')]).toEqual(['one', 'two', null])

  // What was sent in one of them comes back in neither.
  await write(first, '')
  await first.reload()
  expect(await read(first)).toBeNull()
  await second.close()
  expect(await read(await openTab())).toBe('two')
})

it('brings no text back that a start without a database had kept elsewhere, once it is sent', async () => {
  const openTab = await openBrowser()
  const without = await openTab(() => Object.defineProperty(globalThis, 'indexedDB', { value: undefined }))
  await write(without, 'one')
  await without.close()
  const tab = await openTab()
  expect(await read(tab)).toBe('one')
  await write(tab, '')
  await tab.reload()
  expect(await read(tab)).toBeNull()
})
