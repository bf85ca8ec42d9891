/*
 * Measures how much script time a posted HTML page of 7,000 elements uses while nobody touches it.
 * The page is posted and given time to settle, then `timeScripts` reads the script counter of its
 * frame before and after a rest, and again around one change of text. The second figure is the
 * baseline, which shows what the same counter records when something does happen.
 */
import { api } from '@varlo/backend/api'
import type { Page } from 'playwright-core'
import { it } from 'vitest'
import { channelNamed, openChannel, openTeam } from '../apps/desktop/e2e/support'
import { report } from './figures'

const RESTED_MS = 5000
const CHART = `<!doctype html><p>Sales</p><svg height="300">${'<rect height="9"/>'.repeat(7000)}</svg>`

it('a posted page that rests', async () => {
  const { ana, ben } = await openTeam(['Ana'], { others: ['Ben'] })
  const { channelId } = await channelNamed(ana)
  await openChannel(ana.page)
  await ben.mutation(api.messages.post, { channelId, format: 'html', body: CHART })
  await ana.page.locator('iframe[data-written]').waitFor()
  await ana.page.waitForTimeout(2000)
  const { resting, measuring } = await timeScripts(ana.page)
  report({
    name: 'scripts of a posted page of 7,000 elements that rests for 5 s',
    value: resting,
    unit: 'ms',
    atMost: 0.1,
    baseline: { name: 'when its text changes once', value: measuring },
  })
})

async function timeScripts(page: Page) {
  const frame = page.frames().find((each) => each.url().endsWith('/frame.html'))
  if (!frame) throw new Error('No posted page is open.')
  const session = await page.context().newCDPSession(frame)
  await session.send('Performance.enable')
  const scriptMs = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    // The counter is in seconds and keeps growing, so only differences tell anything: 0.250 before
    // and 0.262 after make 12 ms. A missing metric gives NaN, which can't be mistaken for a page
    // at rest.
    return 1000 * (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? Number.NaN)
  }
  const change = () => frame.locator('p').evaluate((text) => text.append('!'))
  const during = async (work: () => Promise<unknown>) => {
    const before = await scriptMs()
    await work()
    return (await scriptMs()) - before
  }
  // Must come before the change, whose after-effects would otherwise count as rest.
  const resting = await during(() => page.waitForTimeout(RESTED_MS))
  const measuring = await during(() => change().then(() => page.waitForTimeout(1000)))
  return { resting, measuring }
}
