import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { REPOSITORY } from './startedProgram'

const FOLDER = '.cache/failed'
const PATIENCE_MS = 10_000

let kept = 0

/** When this test fails, its error also tells what the window showed, for a log that comes without the kept files. */
export function keepFailure(page: Page, log: () => string): void {
  const lines: string[] = []
  page.on('console', (message) => lines.push(`${message.type()}: ${message.text()}`))
  page.on('pageerror', (error) => lines.push(`thrown: ${error.stack}`))
  onTestFinished(async ({ task }) => {
    if (task.result?.state !== 'fail' || page.isClosed()) return
    const name = `${FOLDER}/${task.name.replace(/\W+/g, '-').slice(0, 60)}-${++kept}`
    mkdirSync(join(REPOSITORY, FOLDER), { recursive: true })
    const body = await page.locator('body').ariaSnapshot({ timeout: PATIENCE_MS }).catch(String)
    writeFileSync(join(REPOSITORY, `${name}.txt`), [page.url(), body, 'Console', ...lines, 'Log', log()].join('\n'))
    await page.screenshot({ path: join(REPOSITORY, `${name}.png`), timeout: PATIENCE_MS }).catch(() => {})
    const words = await page.locator('body').innerText({ timeout: PATIENCE_MS }).catch(String)
    const [error] = task.result.errors ?? []
    if (error) error.message += `\n\n${name}.png: ${words.replace(/\s*\n\s*/g, ' | ')}`
  })
}
