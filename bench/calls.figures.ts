/*
 * Measures calls between windows with synthetic cameras: how soon a press shows its effect, in the
 * same window or the other one, and how smooth a drag across 12 videos stays. In the first test
 * Ana remains in the call with her camera on while Ben joins, leaves, mutes and unmutes. The
 * second follows one path over the tiles twice, with the button up and then down, and takes the
 * longest frame of each.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { channelNamed, openChannel, openTeam } from '../apps/desktop/e2e/support'
import { joinVoice, SYNTHETIC_MEDIA, showCameras, turnCameraOn } from '../apps/desktop/e2e/support/calls'
import { percentile, report } from './figures'

const JOINS = 5
const MUTES = 10
const CROWD = Array.from({ length: 12 }, (_, index) => `Guest${index}`)

it('joining, and muting', async () => {
  const { ana, ben } = await openTeam(['Ana', 'Ben'], { env: SYNTHETIC_MEDIA })
  await joinVoice(ana.page)
  await turnCameraOn(ana.page)
  await openChannel(ben.page)
  const joins: number[] = []
  for (let count = 0; count < JOINS; count++) {
    // Ben begins outside the call, so only the later rounds have to leave it first, off the clock.
    if (count > 0) await ben.page.getByRole('button', { name: 'Leave the call' }).click()
    joins.push(await pressUntil(ben.page, 'Join call', ben.page, '.stage video[data-ready]'))
  }
  const first = { name: 'the first, which loads the library', value: joins[0] ?? 0 }
  report({
    name: "Join call until the other's first frame, slowest",
    value: percentile(joins, 100),
    unit: 'ms',
    atMost: 1500,
    baseline: first,
  })

  const mutes: number[] = []
  const mark = '.voice-rooms [aria-label="Muted"]'
  for (let count = 0; count < MUTES; count++) {
    mutes.push(await pressUntil(ben.page, 'Mute', ana.page, mark))
    await ben.page.getByRole('button', { name: 'Unmute' }).click()
    // The mark has to vanish at Ana's end too, or the next round would find it at once and measure
    // next to nothing.
    await ana.page.locator(mark).waitFor({ state: 'detached' })
  }
  const usual = { name: 'p50', value: percentile(mutes, 50) }
  report({
    name: 'Mute until it shows at the other end, slowest',
    value: percentile(mutes, 100),
    unit: 'ms',
    atMost: 100,
    baseline: usual,
  })
})

it('dragging among 12 tiles', async () => {
  const team = await openTeam(['Ana', 'Ben'], { others: CROWD, env: SYNTHETIC_MEDIA })
  const { page } = team.ana
  await joinVoice(page)
  // Looks the guests up by name among the team's values, passing over those that aren't members,
  // and keeps the order of `CROWD`.
  const guests = CROWD.flatMap((name) =>
    Object.values(team).filter((member) => typeof member === 'object' && 'name' in member && member.name === name),
  )
  await showCameras(team.ben.page, guests as (typeof team.ben)[], (await channelNamed(team.ana)).channelId)
  await expect.poll(() => page.locator('.stage video[data-ready]').count(), { timeout: 30_000 }).toBe(CROWD.length)
  // The places are read once, so both passes follow the same path. A tile that isn't visible has
  // no box and is passed over.
  const boxes = await Promise.all((await page.locator('[data-camera]').all()).map((tile) => tile.boundingBox()))
  const visitAll = async () => {
    for (const box of boxes) if (box) await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2, { steps: 5 })
  }
  // Stays in the page as a handle, since streams can't be sent out of it. Later a video counts as
  // new if its stream isn't in this set, even if the element itself is an old one.
  const videos = await page.evaluateHandle(
    () => new Set([...document.querySelectorAll('video')].map((video) => video.srcObject)),
  )
  const hovering = await longestFrameDuring(page, visitAll)
  // The pointer still rests on the last tile visited, so that is the one the press lands on.
  await page.mouse.down()
  const dragging = await longestFrameDuring(page, visitAll)
  await page.mouse.up()
  const baseline = { name: 'only pointing at them', value: hovering }
  report({ name: 'Dragging among 12 tiles, longest frame', value: dragging, unit: 'ms', atMost: 50, baseline })
  const anew = await videos.evaluate(
    (before) => [...document.querySelectorAll('video')].filter((video) => !before.has(video.srcObject)).length,
  )
  report({ name: 'Videos attached anew meanwhile', value: anew, unit: 'videos', atMost: 0 })
})

/** From the press of a button in one window to the paint of something in the same or another. */
async function pressUntil(pressing: Page, button: string, watching: Page, selector: string): Promise<number> {
  // Starts to watch before the press, so that a quick effect isn't missed. The promise sits in an
  // object because `evaluateHandle` would wait for a bare one.
  const watch = await watching.evaluateHandle(
    (wanted) => ({
      at: new Promise<number>((resolve) => {
        const look = () =>
          document.querySelector(wanted) ? setTimeout(() => resolve(Date.now())) : requestAnimationFrame(look)
        requestAnimationFrame(look)
      }),
    }),
    selector,
  )
  const pressedAt = await pressing
    .getByRole('button', { name: button, exact: true })
    .evaluate((element: HTMLElement) => {
      // The wall clock, since `performance.now()` counts from each page's own start and the two
      // windows may be different pages.
      const now = Date.now()
      element.click()
      return now
    })
  return (await watch.evaluate(({ at }) => at)) - pressedAt
}

async function longestFrameDuring(page: Page, work: () => Promise<void>): Promise<number> {
  const frames = await page.evaluateHandle(() => {
    const times: number[] = []
    requestAnimationFrame(function note(time) {
      times.push(time)
      requestAnimationFrame(note)
    })
    // The handle points to the live array, which goes on filling while `work` runs.
    return times
  })
  await work()
  // `slice(1)` shifts the times by one, so `times[index]` is the frame before: 0, 16 and 50 give
  // 16 and 34, and the answer is 34.
  return frames.evaluate((times) => Math.max(...times.slice(1).map((time, index) => time - (times[index] ?? time))))
}
