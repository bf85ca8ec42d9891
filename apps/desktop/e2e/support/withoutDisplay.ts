import { type BrowserContext, chromium } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { findBrowser } from '../../src/main/shell/presentShell'
import type { Computer } from './computer'
import type { StartedProgram } from './startedProgram'

export function npmStart(computer: Computer, args: string[]): StartedProgram {
  return computer.run(process.execPath, ['scripts/start.mjs', ...args])
}

/** Answers the address that lets one browser in. */
export async function startWithoutDisplay(computer: Computer) {
  Object.assign(computer.env, { DISPLAY: '', WAYLAND_DISPLAY: '' })
  const start = npmStart(computer, ['--user-data-dir', computer.dataFolder])
  const address = await start.waitFor('the address', () => /http:\S+(?=\n)/.exec(start.output)?.[0])
  return { start, address, origin: new URL(address).origin }
}

/** An ordinary one, which knows nothing of the app. */
export async function openBrowser(): Promise<BrowserContext> {
  const browser = await chromium.launch({ executablePath: findBrowser() })
  onTestFinished(() => browser.close())
  return browser.newContext()
}
