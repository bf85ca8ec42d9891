/*
 * Measures what 20 animated characters cost the browser: the frames they ask for at rest and,
 * while they work or wait, their processor time and the frame rate left for something else. Both
 * tests share one browser and one page, where a radio button sets the state of all the characters
 * until the next press. A single turning square serves twice, as the baseline for processor time
 * and as the probe for the frame rate.
 */
import type { Browser, Page } from 'playwright-core'
import { afterAll, beforeAll, test } from 'vitest'
import { framesAskedFor, openSamples, startBrowser } from '../apps/desktop/e2e/support/samplesPage'
import { report } from './figures'

const MEASURED_MS = 5000
const SETTLING_MS = 2000

let browser: Browser
let page: Page

beforeAll(async () => {
  browser = await startBrowser()
  page = await openSamples(browser)
  await page.getByRole('tab', { name: 'Crowd' }).click()
  // Whoever comes back to the window finds all of them moving again, who would rest after some seconds.
  await page.evaluate(() => void setInterval(() => window.dispatchEvent(new Event('focus')), 2000))
})

afterAll(() => browser.close())

test('the cast at rest', async () => {
  await show('idle')
  report({ name: '20 characters at rest', value: await framesAskedFor(page, MEASURED_MS), unit: 'frames', atMost: 0 })
})

test('20 live characters', async () => {
  // The characters still rest from the test before, so this is the cost of the square without
  // theirs. It ties this test to running second.
  const square = await measure(turnOneSquare)
  for (const state of ['working', 'waiting']) {
    await show(state)
    // Only waits, so that the characters alone are measured. The square runs afterwards, as its
    // own work would add to the figure.
    const used = await measure(() => page.waitForTimeout(MEASURED_MS))
    const name = `20 ${state} characters`
    const frames = await turnOneSquare()
    report({ name: `a square beside ${name}`, value: frames, unit: 'frames a second', atLeast: 59 })
    report({
      name: `${name}, the page's thread`,
      value: used.thread,
      unit: '% of a core',
      atMost: 15,
      baseline: { name: 'one turning square', value: square.thread },
    })
    report({
      name: `${name}, the whole browser drawing without a graphics card`,
      value: used.browser,
      unit: '% of a core',
      atMost: 15,
      baseline: { name: 'one turning square', value: square.browser },
    })
  }
})

async function show(state: string): Promise<void> {
  await page.getByRole('radio', { name: state }).click()
  // Keeps the switch from one state to the other out of what is measured next.
  await page.waitForTimeout(SETTLING_MS)
}

/** The least that a script can move at every frame. Returns the frames a second that it got. */
function turnOneSquare(): Promise<number> {
  return page.evaluate(async (ms) => {
    const square = document.body.appendChild(document.createElement('div'))
    square.style.cssText =
      'position: fixed; top: 50%; width: 40px; height: 40px; background: gray; will-change: transform'
    const start = performance.now()
    let frames = 0
    // Each turn waits for a frame and uses its timestamp as the angle, so a busy page gets fewer
    // turns: 300 in 5,000 ms are 60 a second.
    for (; performance.now() < start + ms; frames++)
      square.style.transform = `rotate(${await new Promise(requestAnimationFrame)}deg)`
    square.remove()
    return (1000 * frames) / (performance.now() - start)
  }, MEASURED_MS)
}

/** Processor time, not time on the clock, so that other programs on the machine count for little. */
async function measure(work: () => Promise<unknown>) {
  const ofPage = await page.context().newCDPSession(page)
  const ofBrowser = await browser.newBrowserCDPSession()
  await ofPage.send('Performance.enable')

  async function read() {
    const { metrics } = await ofPage.send('Performance.getMetrics')
    const { processInfo } = await ofBrowser.send('SystemInfo.getProcessInfo')
    // The clock is turned into seconds because both processor times come in seconds. The browser's
    // figure adds up all of its processes.
    return {
      at: performance.now() / 1000,
      thread: metrics.find(({ name }) => name === 'ThreadTime')?.value ?? Number.NaN,
      browser: processInfo.reduce((sum, { cpuTime }) => sum + cpuTime, 0),
    }
  }

  const before = await read()
  await work()
  const after = await read()
  await ofPage.detach()
  // 0.6 seconds of processor time within 5 seconds are 12 % of a core. The browser's share can
  // pass 100, as several processes may work at once.
  const percent = (of: 'thread' | 'browser') => (100 * (after[of] - before[of])) / (after.at - before.at)
  return { thread: percent('thread'), browser: percent('browser') }
}
