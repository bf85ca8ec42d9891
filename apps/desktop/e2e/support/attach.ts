/*
 * Joins Playwright to an app that is already running, through the DevTools address the browser
 * left in its profile folder, and answers the first page, set up for tests.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { presentShell } from '../../src/main/shell/presentShell'
import type { Computer } from './computer'
import { clickPatiently } from './patientClick'

/**
 * Holds for page actions that pass no timeout of their own, as the presses in `openChannel` do.
 */
const ACTION_PATIENCE_MS = 30_000

/** Call it once the page has loaded: by then the browser has written down its port. */
export async function attachToWindow(computer: Computer): Promise<Page> {
  const browser = await chromium.connectOverCDP(devToolsAddress(computer))
  const page = browser.contexts()[0]?.pages()[0]
  if (!page) throw new Error('The app has no window.')
  page.setDefaultTimeout(ACTION_PATIENCE_MS)
  clickPatiently(page)
  await page.setViewportSize({ width: 1320, height: 840 })
  return page
}

/**
 * Throws while the file isn't there yet. Its first line is the port and its second the path, which
 * brings its own leading slash. The Chromium shell keeps its profile one folder deeper.
 */
export function devToolsAddress({ dataFolder, env }: Computer): string {
  const profile = presentShell(env).name === 'chromium' ? join(dataFolder, 'chromium') : dataFolder
  const [port, path] = readFileSync(join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  return `ws://127.0.0.1:${port}${path}`
}
