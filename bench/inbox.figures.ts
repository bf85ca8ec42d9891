/*
 * Measures how the desktop app's Inbox bears 500 rows compared with 5: how long it takes to open,
 * how soon an agent's question shows, what changes while it merely ticks, and which rows typing
 * redraws. `fillTo` adds working runs while the app is closed and opens it again on the Inbox. The
 * measurements with few rows therefore come before the second fill, and the last two happen with
 * all rows in place. Clicks and sightings are timed inside the page, by its own clocks.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import { pairMachine, type TestRun } from '@varlo/backend/testing'
import type { Page } from 'playwright-core'
import { it } from 'vitest'
import { openTeam, redrawnDuring, type TeammateInWindow } from '../apps/desktop/e2e/support'
import { inboxRow, unfoldInbox } from '../apps/desktop/e2e/support/inboxView'
import { percentile, report } from './figures'

const FEW_ROWS = 5
const MANY_ROWS = 500
const RUNS_PER_MACHINE = 10
const OPENINGS = 7
const QUESTIONS = 40
// Long enough for a question to come and go.
const PAUSE_MS = 500
const TICKS = 5

it('the Inbox', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const runs: TestRun[] = []
  const beats: NodeJS.Timeout[] = []

  /** Working rows are the dearest: each has a moving character, a terminal to read and a clock. */
  async function fillTo(count: number) {
    // An open window would have the room answer its queries anew for every row.
    await ana.app.quit()
    // The count carries over between calls. The first makes one machine with 5 runs, and the
    // second adds 495 on 50 more machines, the last of which gets 5.
    while (runs.length < count) {
      const machine = await pairMachine(host, ana, { name: `Studio ${runs.length}` })
      // Filling and measuring take a while in real time, so the machines go on beating until the
      // last measurement is over.
      beats.push(setInterval(() => machine.heartbeat(), 30_000))
      for (let index = 0; index < RUNS_PER_MACHINE && runs.length < count; index++) {
        const taskId = await ana.mutation(api.tasks.create, { title: `Task ${runs.length}` })
        const run = await machine.start(ana, { taskId })
        await Promise.all([run.report('working'), run.print('● Reading the tide table\r\n')])
        runs.push(run)
      }
    }
    await ana.app.start()
    await unfoldInbox(ana.page)
    await inboxRow(ana.page, 'Task 0').waitFor()
  }

  await fillTo(FEW_ROWS)
  const few = { open: await openings(ana.page, FEW_ROWS), question: await questions(ana, runs) }
  await fillTo(MANY_ROWS)
  const many = { open: await openings(ana.page, MANY_ROWS), question: await questions(ana, runs) }
  const changed = await changesWhileTicking(ana.page)
  const box = ana.page.locator('.composer-input')
  const redrawn = await redrawnDuring(ana.page, '.inbox-row', () => box.pressSequentially('Ask the harbour'))
  for (const beat of beats) clearInterval(beat)

  report({
    name: `opening the Inbox with ${MANY_ROWS} rows`,
    value: percentile(many.open, 50),
    unit: 'ms',
    atMost: 300,
    baseline: { name: `with ${FEW_ROWS}`, value: percentile(few.open, 50) },
  })
  report({
    name: "an agent's question until its row, p95",
    value: percentile(few.question, 95),
    unit: 'ms',
    atMost: 100,
    baseline: { name: `among ${MANY_ROWS} rows`, value: percentile(many.question, 95) },
  })
  report({
    name: `changes in ${TICKS} seconds to anything in the rows but a clock's text`,
    value: changed.others,
    unit: 'changes',
    atMost: 0,
    baseline: { name: "to clocks' texts", value: changed.clocks },
  })
  report({ name: `rows redrawn by typing, among ${MANY_ROWS}`, value: redrawn.length, unit: 'rows', atMost: 0 })
}, 900_000)

/** From the click in the sidebar until the frame with all rows has been drawn. */
async function openings(page: Page, rowCount: number): Promise<number[]> {
  const samples: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    await page.locator('[aria-label="Search messages"]').click()
    // Rows left over from the previous round would satisfy the count at once, so the old list must
    // be gone before the click.
    await page.locator('.inbox').waitFor({ state: 'detached' })
    const button = page.locator('.sidebar').getByText('Inbox', { exact: true })
    // Click and clock both run in the page, which keeps the driver's round trips out of the
    // sample.
    const sample = button.evaluate(async (element: HTMLElement, count) => {
      const start = performance.now()
      element.click()
      do await new Promise(requestAnimationFrame)
      while (document.querySelectorAll('.inbox-row').length < count)
      // Frame callbacks run before their frame is painted. A task set from there comes after, so
      // the sample includes the drawing of the rows.
      await new Promise((resolve) => setTimeout(resolve))
      return performance.now() - start
    }, rowCount)
    samples.push(await sample)
  }
  return samples
}

/** From the moment a bridge sends the question until the page holds it. */
async function questions({ app }: TeammateInWindow, runs: TestRun[]): Promise<number[]> {
  const askedAt: number[] = []
  await app.page.evaluate(() => {
    const seenAt: number[] = []
    let isThere = false
    new MutationObserver(() => {
      const wasThere = isThere
      isThere = document.querySelector('.inbox-row[data-needs]') !== null
      // Counts only the step from no asking row to one. Each question must therefore be withdrawn
      // before the next, and two at the same time would leave a single entry.
      if (isThere && !wasThere) seenAt.push(Date.now())
    }).observe(document.body, { childList: true, subtree: true })
    // Kept on the page's global object, because the later `evaluate` can't reach this closure.
    Object.assign(globalThis, { seenAt })
  })
  await app.withoutDriver(async () => {
    for (let round = 0; round < QUESTIONS; round++) {
      // With 5 runs each asks 8 times; with 500 the first 40 ask once.
      const run = runs[round % runs.length]
      askedAt.push(Date.now())
      await run?.report('waiting', { kind: 'question', text: `Which build, the ${round}th time?` })
      await sleep(PAUSE_MS)
      await run?.report('working')
      await sleep(PAUSE_MS)
    }
  })
  const seenAt: number[] = await app.page.evaluate(() => Reflect.get(globalThis, 'seenAt'))
  // The nth sighting is matched to the nth question, which holds as long as each one shows. A
  // missing entry becomes Infinity, so it can't pass for a quick answer.
  return askedAt.map((time, round) => (seenAt[round] ?? Infinity) - time)
}

/** The characters move by themselves, so what happens inside them doesn't count. */
async function changesWhileTicking(page: Page): Promise<{ clocks: number; others: number }> {
  // Lets what the earlier measurements set off die down first.
  await page.waitForTimeout(2000)
  return page.locator('.inbox').evaluate(async (list, seconds) => {
    const changed = { clocks: 0, others: 0 }
    const observer = new MutationObserver((changes) => {
      for (const { target } of changes) {
        // A change of characters has a text node as its target, which has no `closest` or
        // `matches`, so its parent is asked instead.
        const element = target instanceof Element ? target : target.parentElement
        // A text node that has already been taken out has no parent. It falls through both checks
        // and counts among `others`.
        if (!element?.closest('.cast')) changed[element?.matches('.digits') ? 'clocks' : 'others']++
      }
    })
    observer.observe(list, { childList: true, attributes: true, characterData: true, subtree: true })
    await new Promise((resolve) => setTimeout(resolve, seconds * 1000))
    observer.disconnect()
    return changed
  }, TICKS)
}
