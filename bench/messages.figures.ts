import { api } from '@varlo/backend/api'
import type { Page } from 'playwright-core'
import { test } from 'vitest'
import { openTeam } from '../apps/desktop/e2e/support'
import { report } from './figures'

const MB = 1_048_576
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
  await ana.page.getByRole('navigation').getByRole('button', { name: /Ben/ }).click()
  await ana.page.getByRole('article').waitFor()

  async function longestBlock(name: string, start: string, repeated: string, length: number): Promise<number> {
    const format = name === 'a page' ? 'html' : 'markdown'
    const closing = start.startsWith('```') ? '\n```' : ''
    await swellOnArrival(ana.page, `${start}${repeated.repeat(length / repeated.length)}${closing}\n\n${END}`)
    const blocked = watchUntilDrawn(ana.page)
    const messageId = await ben.mutation(api.messages.post, { channelId, format, body: 'SWELL' })
    const ms = await blocked
    await ben.mutation(api.messages.delete, { messageId })
    await ana.page.locator(`[data-message-id="${messageId}"]`).waitFor({ state: 'detached' })
    return ms
  }

  for (const [name, [start, repeated]] of Object.entries(BODIES)) {
    const small = await longestBlock(name, start, repeated, 1000)
    report({
      name: `longest block of the window by 1 MB of ${name}`,
      value: await longestBlock(name, start, repeated, MB),
      unit: 'ms',
      atMost: 100,
      baseline: { name: '1 KB of it', value: small },
    })
  }
})

/** The room takes no body that large, so it is put in where the window reads the room's answer. */
function swellOnArrival(page: Page, body: string): Promise<void> {
  return page.evaluate((swollen) => {
    const parse = Reflect.get(JSON, 'plainParse') ?? JSON.parse
    const swell = (text: string) => parse(text.replace('"body":"SWELL"', () => `"body":${swollen}`))
    Object.assign(JSON, { plainParse: parse, parse: swell })
  }, JSON.stringify(body))
}

/** The longest wait of a timer, until a moment after the body's end is in the page. */
function watchUntilDrawn(page: Page): Promise<number> {
  return page.evaluate(async (end) => {
    const isDrawn = () => {
      const body = [...document.querySelectorAll('.markdown')].at(-1)?.lastElementChild
      return document.querySelector('iframe') || body?.textContent?.trimEnd().endsWith(end)
    }
    let longest = 0
    for (let stopAt = Number.POSITIVE_INFINITY; performance.now() < stopAt; ) {
      const start = performance.now()
      await new Promise((done) => setTimeout(done, 1))
      longest = Math.max(longest, performance.now() - start)
      if (stopAt === Number.POSITIVE_INFINITY && isDrawn()) stopAt = performance.now() + 500
    }
    return longest
  }, END)
}
