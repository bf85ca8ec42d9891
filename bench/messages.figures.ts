/*
 * Measures the longest task in the app's window while it draws a message of 1 MB, for several
 * shapes of markdown and one HTML page. For each shape the window's `JSON.parse` is first
 * replaced, then a short placeholder is posted and grows to full size as the answer is read. The
 * trace runs from the post until the end of the text is drawn, and the message is deleted before
 * the next shape.
 */
import { api } from '@varlo/backend/api'
import type { Page } from 'playwright-core'
import { test } from 'vitest'
import { openChannel, openTeam } from '../apps/desktop/e2e/support'
import { report } from './figures'
import { longestTask } from './painting'

const MB = 1_048_576
const SETTLING_MS = 500
const END = 'The end.'

// What a body starts with, and what it then repeats.
const BODIES = {
  prose: [
    '',
    '## Fares\n\nIt prices **one** vehicle in `quote.ts`, see [the notes](https://example.com).\n\n- one\n- two\n\n',
  ],
  'one paragraph': ['', 'the harbour refuses the booking '],
  'one word': ['', 'a'],
  'one code block': ['```\n', 'const fare = priceOf(pass, vehicles[0])\n'],
  'one table': ['| a | b | c |\n|---|---|---|\n', '| ferry | 4,812 | **96** |\n'],
  'one list': ['', '- a\n'],
  'endless nesting': ['', '> '],
  'unclosed marks': ['', '*a [b]( _c '],
  'a page': ['', '<p>the harbour refuses the booking</p>'],
} as const

test('a body of 1 MB', { timeout: 300_000 }, async () => {
  const { ana, ben } = await openTeam(['Ana'], { others: ['Ben'] })
  const { channelId } = await ben.mutation(api.channels.openDirect, { memberIds: [ana.memberId] })
  await ben.mutation(api.messages.post, { channelId, body: 'Good morning' })
  await openChannel(ana.page, 'Ben')
  await ana.page.getByRole('article').waitFor()

  async function longestBlock(name: string, start: string, repeated: string) {
    const format = name === 'a page' ? 'html' : 'markdown'
    const closing = start.startsWith('```') ? '\n```' : ''
    // `repeat` drops fractions: the code line has 40 characters, so 26,214.4 becomes 26,214
    // copies. `END` comes last, after the fence is closed, and tells `untilDrawn` that the whole
    // body is there.
    await swellOnArrival(ana.page, `${start}${repeated.repeat(MB / repeated.length)}${closing}\n\n${END}`)
    const [longest, messageId] = await longestTask(ana.page, async () => {
      const posted = await ben.mutation(api.messages.post, { channelId, format, body: 'SWELL' })
      await untilDrawn(ana.page)
      return posted
    })
    await ben.mutation(api.messages.delete, { messageId })
    // A body still on the page could satisfy the next round's `untilDrawn` too early and would
    // weigh on its tasks.
    await ana.page.locator(`[data-message-id="${messageId}"]`).waitFor({ state: 'detached' })
    return longest
  }

  for (const [name, [start, repeated]] of Object.entries(BODIES)) {
    const { workMs, clockMs } = await longestBlock(name, start, repeated)
    report({
      name: `the window's longest task for 1 MB of ${name}`,
      value: workMs,
      unit: 'ms',
      atMost: 100,
      baseline: { name: 'by the clock, with what else the machine did', value: clockMs },
    })
  }
})

/** The room takes no body that large, so it is put in where the window reads the room's answer. */
function swellOnArrival(page: Page, body: string): Promise<void> {
  return page.evaluate((swollen) => {
    // The first call keeps the original under `plainParse`. Later calls wrap that one, not the
    // previous wrapper, which would put in the old body.
    const parse = Reflect.get(JSON, 'plainParse') ?? JSON.parse
    // The body arrives already quoted as JSON. It is given through a function, as `replace` would
    // treat dollar signs in a plain string as patterns.
    const swell = (text: string) => parse(text.replace('"body":"SWELL"', () => `"body":${swollen}`))
    Object.assign(JSON, { plainParse: parse, parse: swell })
  }, JSON.stringify(body))
}

async function untilDrawn(page: Page): Promise<void> {
  const isDrawn = (end: string) => {
    const lastPiece = [...document.querySelectorAll('.markdown')].at(-1)?.lastElementChild
    return document.querySelector('iframe') !== null || lastPiece?.textContent?.trimEnd().endsWith(end)
  }
  // Looking twice a second, not in every frame, keeps the check itself small within the traced
  // time.
  await page.waitForFunction(isDrawn, END, { polling: 500, timeout: 120_000 })
  await page.waitForTimeout(SETTLING_MS)
}
