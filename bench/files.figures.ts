/*
 * Times opening and typing in a small and a large Doc, and how long a stroke on a canvas takes to
 * show on another screen. Content is saved through the backend first, then the windows open it.
 * Most clocks run inside the page, so the test's own round trips stay out of the figures. Where
 * two windows are compared, both times are turned into dates with `timeOrigin`.
 */
import { api } from '@varlo/backend/api'
import type { Page } from 'playwright-core'
import { it } from 'vitest'
import { docText, drawOnCanvas, fileRow, openFiles, openTeam, rectangle } from '../apps/desktop/e2e/support'
import { percentile, report } from './figures'

const KEYS = 60
const STROKES = 7
const SENTENCE = 'The ferry leaves the **north pier** at eight, and [the timetable](https://example.com) says so too. '

/** About 1 KB for each section. */
function sections(count: number): string {
  // The number appears in the heading, which tells when a Doc is open, and in a phrase that
  // comments can quote. Counting starts at 0, so 190 sections end with "Sailing 189".
  const section = (n: number) =>
    `## Sailing ${n}\n\nPassage number ${n} here. ${SENTENCE.repeat(4)}\n\n- ${SENTENCE}\n- \`crew\`\n\n${SENTENCE.repeat(5)}\n`
  return Array.from({ length: count }, (_, n) => section(n)).join('\n')
}

it('a Doc of 200 KB with 100 comments', async () => {
  const { ana } = await openTeam(['Ana'])
  const { page } = ana
  const projectId = await ana.mutation(api.projects.create, { name: 'Ferry', repos: [] })
  const save = (name: string, content: string) => ana.mutation(api.files.save, { projectId, name, content })
  // This file is what the window shows first, as the wait for its frame below relies on. No Doc
  // has been opened by then, so the first one is timed with all its first-time work.
  await save('a.html', '<p>First</p>')
  await save('short.md', sections(10))
  const { fileId } = await save('long.md', sections(190))
  // Comment n is pinned in section n. The words around the number keep the quote for 1 from
  // matching the passage for 11.
  for (let n = 0; n < 100; n++) {
    await ana.mutation(api.comments.add, {
      fileId,
      body: `Comment ${n}`,
      pin: { kind: 'text', quote: `Passage number ${n} here` },
    })
  }
  await openFiles(page, 'Ferry')
  await page.locator('.html-frame').waitFor()

  report({
    name: 'the first Doc opens (10 KB)',
    value: await timeToOpen(page, 'short.md', 'Sailing 9'),
    unit: 'ms',
    atMost: 500,
  })
  // Has to run while the short Doc is still open, before the long one takes its place.
  const baseline = { name: 'in 10 KB', value: await timeKeys(page) }
  report({
    name: 'a Doc of 200 KB opens',
    value: await timeToOpen(page, 'long.md', 'Sailing 189'),
    unit: 'ms',
    atMost: 500,
  })
  report({
    name: 'from a key to its letter in 200 KB, median',
    value: await timeKeys(page),
    unit: 'ms',
    atMost: 16,
    baseline,
  })
})

it('a canvas of 5,000 shapes', async () => {
  const { ana, ben } = await openTeam(['Ana', 'Ben'])
  const projectId = await ana.mutation(api.projects.create, { name: 'Ferry', repos: [] })
  await Promise.all([ana, ben].map(({ page }) => openFiles(page, 'Ferry')))
  for (const count of [0, 5000]) {
    const name = `of ${count}.excalidraw`
    const { fileId } = await ana.mutation(api.files.save, { projectId, name, content: '' })
    // A grid with 70 shapes to a row, 70 px apart: shape 75 is at x 350, y 70. The index is padded
    // in base 36 so that its order as text is the order of n; the last, 4,999, gets "c3uv".
    const shapes = Array.from({ length: count }, (_, n) =>
      rectangle(`s${n}`, (n % 70) * 70, Math.floor(n / 70) * 70, { index: `c${n.toString(36).padStart(3, '0')}` }),
    )
    // `splice` takes shapes off the front until none are left: 5,000 go in 13 saves, the last with
    // 200. The empty canvas needs none.
    while (shapes.length > 0) await ana.mutation(api.canvas.save, { fileId, elements: shapes.splice(0, 400) })
    for (const { page } of [ana, ben]) {
      await fileRow(page, name).click()
      await page.getByRole('region', { name }).locator('canvas.interactive').waitFor()
      await page.waitForTimeout(3000)
    }
    const samples: number[] = []
    for (let stroke = 0; stroke < STROKES; stroke++) {
      // Both watchers are set before the stroke and anew for each one, as the first hears a single
      // lift. Each stroke is 30 px lower than the one before, so they don't overlap.
      const [lifted, drawn] = await Promise.all([watchLift(ana.page), watchDrawing(ben.page)])
      await drawOnCanvas(ana.page, 'p', [260, 200 + 30 * stroke], [400, 220 + 30 * stroke])
      // Leaves time for the other screen to finish, since its time is that of its last redraw.
      await ana.page.waitForTimeout(2500)
      samples.push((await drawn.evaluate(({ at }) => at)) - (await lifted.evaluate(({ at }) => at)))
    }
    report({
      name: `from a stroke's end to another screen, among ${count} shapes, median`,
      value: percentile(samples, 50),
      unit: 'ms',
      atMost: 500,
    })
  }
})

function timeToOpen(page: Page, name: string, lastHeading: string): Promise<number> {
  return fileRow(page, name).evaluate(async (row: HTMLElement, wanted) => {
    const start = performance.now()
    row.click()
    // Looks once a frame for the last heading, so a Doc that shows just its beginning doesn't
    // count as open.
    do await new Promise(requestAnimationFrame)
    while (document.querySelector('.doc-text > h2:last-of-type')?.textContent !== wanted)
    // A timeout set in a frame callback runs after that callback, which lets the frame be painted
    // before the clock is read.
    await new Promise((resolve) => setTimeout(resolve))
    return performance.now() - start
  }, lastHeading)
}

/** From each key to the end of the frame that shows it. */
async function timeKeys(page: Page): Promise<number> {
  await docText(page).locator('p').nth(3).click()
  // The list stays in the page and fills as keys arrive; the handle fetches it once, after typing.
  const times = await page.evaluateHandle(() => {
    const taken: number[] = []
    const note = ({ timeStamp }: Event) =>
      requestAnimationFrame(() => setTimeout(() => taken.push(performance.now() - timeStamp)))
    document.querySelector('.doc-text')?.addEventListener('keydown', note)
    return taken
  })
  await page.keyboard.type('sailing on '.repeat(KEYS).slice(0, KEYS), { delay: 80 })
  return percentile(await times.jsonValue(), 50)
}

function watchLift(page: Page) {
  return page.evaluateHandle(() => {
    const lift = { at: Number.NaN }
    // Capturing on the window hears the lift before the canvas's own handlers, even if one of them
    // stops the event.
    addEventListener('pointerup', ({ timeStamp }) => (lift.at = performance.timeOrigin + timeStamp), {
      once: true,
      capture: true,
    })
    return lift
  })
}

/** The end of the last frame in which the drawing was drawn anew. */
function watchDrawing(page: Page) {
  return page.locator('canvas.static').evaluateHandle((canvas: HTMLCanvasElement) => {
    const drawing = { at: Number.NaN }
    const context = canvas.getContext('2d')
    if (!context) throw new Error('The canvas draws in another way.')
    // Clearing marks a redraw. The replacement sits on this one context and calls the prototype's
    // method, so it doesn't call itself, and watching again replaces the earlier watcher instead
    // of wrapping it.
    context.clearRect = (...area) => {
      CanvasRenderingContext2D.prototype.clearRect.apply(context, area)
      requestAnimationFrame(() => (drawing.at = performance.timeOrigin + performance.now()))
    }
    return drawing
  })
}
