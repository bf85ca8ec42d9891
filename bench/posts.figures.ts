import { api } from '@varlo/backend/api'
import type { Page } from 'playwright-core'
import { it } from 'vitest'
import { channelNamed, messageList, openChannel, openTeam } from '../apps/desktop/e2e/support'
import { uploadFiles } from '../apps/desktop/e2e/support/posting'
import { vastPng } from '../apps/desktop/e2e/support/sampleFiles'
import { percentile, report } from './figures'
import { longestTask } from './painting'

const PHOTOS = 50
const PHOTOS_PER_PAGE = 5
const PAGE = `<!doctype html><p>Sales</p><svg height="300">${'<rect height="9"/>'.repeat(500)}</svg>`
const SCROLL_PX_PER_FRAME = 60

it('a channel of ten posted pages and fifty photos', async () => {
  const { ana, ben } = await openTeam(['Ana'], { others: ['Ben'] })
  const { channelId } = await channelNamed(ana)
  const photo = vastPng(8000, 6000)
  for (let count = 0; count < PHOTOS; count++) {
    const attachments = await uploadFiles(ben, { [`photo ${count}.png`]: photo })
    await ben.mutation(api.messages.post, { channelId, body: `Photo ${count}`, attachments })
    if (count % PHOTOS_PER_PAGE === 0) await ben.mutation(api.messages.post, { channelId, format: 'html', body: PAGE })
  }
  await ana.mutation(api.channels.markRead, { channelId })
  await openChannel(ana.page)
  await ana.page.getByText(`Photo ${PHOTOS - 1}`).waitFor()
  await ana.page.waitForTimeout(3000)
  const [{ workMs, clockMs }, frames] = await longestTask(ana.page, () => scrollToTop(ana.page))
  report({
    name: "scrolling it, the window's longest task",
    value: workMs,
    unit: 'ms',
    atMost: 50,
    baseline: { name: 'by the clock, with what else the machine did', value: clockMs },
  })
  report({
    name: 'scrolling it, the longest frame',
    value: Math.max(...frames),
    unit: 'ms',
    atMost: 50,
    baseline: { name: 'the median frame', value: percentile(frames, 50) },
  })
})

function scrollToTop(page: Page): Promise<number[]> {
  return messageList(page).evaluate(async (list, step) => {
    const frames: number[] = []
    let frameAt = await new Promise(requestAnimationFrame)
    while (list.scrollTop > 0) {
      list.scrollTop -= step
      const now = await new Promise(requestAnimationFrame)
      frames.push(now - frameAt)
      frameAt = now
    }
    return frames
  }, SCROLL_PX_PER_FRAME)
}
