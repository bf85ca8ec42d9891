import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { temporaryFolder } from '@varlo/bridge/testing'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { button, onScreen, openTeam, openUnfiledTerminal, runOnRealBridge, shows, typeLine } from './support'
import { pressControlInRussian } from './support/russianKeyboard'

/** Redraws its three long lines in place, as builds do, and ends. */
const BUILD = String.raw`
  for (const step of ['first', 'second', 'last']) {
    if (step !== 'first') process.stdout.write('\x1b[3A')
    for (const part of ['a', 'b', 'c']) process.stdout.write('\x1b[2K' + (part + ' ' + step + ' ').padEnd(130, part) + '\n')
  }`

/** Copies what is selected in it, as tmux does, and once more when nobody has asked for it. */
const SELECTS = String.raw`
  const copy = (text) => process.stdout.write('\x1b]52;;' + Buffer.from(text).toString('base64') + '\x07')
  process.stdin.setRawMode(true)
  process.stdout.write('\x1b[2J\x1b[H\x1b[?1002h\x1b[?1006hdrag here\r\n')
  process.stdin.on('data', (data) => {
    if (!/^\x1b\[</.test(data)) return process.stdout.write(data)
    if (!/m$/.test(data)) return
    process.stdout.write('\x1b]52;c;%%%%%%\x07')
    copy('kelp é')
    process.stdout.write('copied\r\n')
    setTimeout(() => copy('unasked'), 2500)
    setTimeout(() => process.stdout.write('later\r\n'), 2600)
  })`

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

it("copies what the driver selects in a program, and gives a watcher's pointer to the selection", async () => {
  const { ana, ben, host } = await openTeam(['Ana', 'Ben'])
  const script = join(temporaryFolder(), 'selects.mjs')
  writeFileSync(script, SELECTS)
  await runOnRealBridge(host, ana, { title: 'Probe', command: `'${process.execPath}' '${script}'` }, 'suggest')
  for (const { page } of [ana, ben]) {
    await openUnfiledTerminal(page, 'Probe')
    await onScreen(page, 'drag here')
  }

  await shows(ana.page, 'Keyboard on')
  await dragOver(ana.page, 'drag here')
  await onScreen(ana.page, 'later')
  await ana.page.keyboard.press('Shift+Insert')
  await onScreen(ana.page, 'kelp é')

  await button(ben.page, 'Show suggestions and activity').click()
  const box = ben.page.getByRole('textbox', { name: 'Suggest a command' })
  await box.press('Control+v')
  expect(await box.inputValue()).toBe('')
  await dragOver(ben.page, 'drag here')
  await pressControlInRussian(ben.page, 'c')
  await box.press('Control+v')
  expect(await box.inputValue()).toBe('drag here')
})

/** From the row's first cell to the one after the text. */
async function dragOver(page: Page, text: string): Promise<void> {
  const words = page.locator('.xterm-rows span').filter({ hasText: text }).first()
  const { x, y, width, height } = (await words.boundingBox()) ?? expect.fail()
  await page.mouse.move(x + 1, y + height / 2)
  await page.mouse.down()
  await page.mouse.move(x + width, y + height / 2, { steps: 4 })
  await page.mouse.up()
}

async function rowsOf(page: Page): Promise<string[]> {
  return (await page.locator('.xterm-rows > div').allTextContents()).map((row) => row.trimEnd())
}
