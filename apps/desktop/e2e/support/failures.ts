import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { REPOSITORY } from './startedProgram'

const FOLDER = '.cache/failed'
const PATIENCE_MS = 10_000

let kept = 0

/** When this test fails, keeps what the window shows and what was written there, and prints where. */
export function keepFailure(page: Page, log: () => string): void {
  const lines: string[] = []
  page.on('console', (message) => lines.push(`${message.type()}: ${message.text()}`))
  page.on('pageerror', (error) => lines.push(`thrown: ${error.stack}`))
  onTestFinished(async ({ task }) => {
    if (task.result?.state !== 'fail' || page.isClosed()) return
    const name = `${FOLDER}/${task.name.replace(/\W+/g, '-').slice(0, 60)}-${process.pid}-${++kept}`
    mkdirSync(join(REPOSITORY, FOLDER), { recursive: true })
    const body = await page.locator('body').ariaSnapshot({ timeout: PATIENCE_MS }).catch(String)
    writeFileSync(join(REPOSITORY, `${name}.txt`), [page.url(), body, 'Console', ...lines, 'Log', log()].join('\n'))
    await page.screenshot({ path: join(REPOSITORY, `${name}.png`), timeout: PATIENCE_MS }).catch(() => {})
    console.log(`What the window showed: ${name}.png, ${name}.txt`)
  })
}
