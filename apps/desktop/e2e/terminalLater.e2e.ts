import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { button, onScreen, openTeam, openUnfiledTerminal, runOnRealBridge, typeLine } from './support'

/** Redraws its three long lines in place, as builds do, and ends. */
const BUILD = String.raw`
  for (const step of ['first', 'second', 'last']) {
    if (step !== 'first') process.stdout.write('\x1b[3A')
    for (const part of ['a', 'b', 'c']) process.stdout.write('\x1b[2K' + (part + ' ' + step + ' ').padEnd(130, part) + '\n')
  }`

it('shows the same rows to whoever opens a terminal late or comes back, also drawn at other sizes', async () => {
  const { ana, ben, cleo, host } = await openTeam(['Ana', 'Ben', 'Cleo'])
  await ana.page.setViewportSize({ width: 1500, height: 900 })
  await ben.page.setViewportSize({ width: 960, height: 600 })
  const script = join(temporaryFolder(), 'build.mjs')
  writeFileSync(script, BUILD)
  await runOnRealBridge(host, ana, { title: 'Probe', command: "PS1='$ ' bash --norc --noprofile" })
  for (const { page } of [ana, ben]) await openUnfiledTerminal(page, 'Probe')
  await onScreen(ana.page, '$')

  await typeLine(ana.page, `'${process.execPath}' '${script}'`)
  await onScreen(ben.page, /^c last/)
  await ana.page.keyboard.type(`${'word '.repeat(35)}; echo edited`)
  await ana.page.keyboard.press('Control+a')
  await typeLine(ana.page, 'echo ')
  for (const { page } of [ana, ben]) await onScreen(page, /^edited/)
  await ana.page.setViewportSize({ width: 1100, height: 800 })
  await typeLine(ana.page, 'echo narrower')
  await onScreen(ben.page, /^narrower/)

  await openUnfiledTerminal(cleo.page, 'Probe')
  const windows = [ana.page, ben.page, cleo.page]
  const areAlike = async () => {
    for (const page of windows) await onScreen(page, /^narrower/)
    const [first, ...others] = await Promise.all(windows.map(rowsOf))
    expect(first?.filter((row) => /^[abc] /.test(row))).toHaveLength(3)
    for (const rows of others) expect(rows).toEqual(first)
  }
  await areAlike()
  for (const page of windows) {
    await button(page, 'Back').click()
    await openUnfiledTerminal(page, 'Probe')
  }
  await areAlike()
})

async function rowsOf(page: Page): Promise<string[]> {
  return (await page.locator('.xterm-rows > div').allTextContents()).map((row) => row.trimEnd())
}
