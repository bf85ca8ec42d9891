/*
 * Fills one project with 25 tasks and one with 1,000, then measures what the large one costs in a
 * page: the time until its first cards are drawn, and the cards redrawn and the time taken when
 * one task changes. Ben writes through mutations while Ana's page shows the result, so a change
 * has to travel from one member to the other. The openings come first, and the board is paged out
 * in full before the redraws are counted.
 */
import { api } from '@varlo/backend/api'
import type { Id } from '@varlo/backend/dataModel'
import { pairMachine } from '@varlo/backend/testing'
import type { Page } from 'playwright-core'
import { it } from 'vitest'
import { openTeam, redrawnDuring } from '../apps/desktop/e2e/support'
import { percentile, report, timeEach } from './figures'

const CARD = '.board-card'
const PAGE = 25
const ROUNDS = 15

it('a board of 1,000 tasks', async () => {
  const { ana, ben, host } = await openTeam(['Ana'], { others: ['Ben'] })
  const { page } = ana
  const machine = await pairMachine(host, ben)

  async function makeProject(name: string, taskCount: number): Promise<Id<'tasks'>[]> {
    const projectId = await ben.mutation(api.projects.create, { name, repos: [] })
    const taskIds: Id<'tasks'>[] = []
    // Creates 25 tasks a call, so 1,000 take 40 calls. `taskIds.length + at` counts on from the
    // batches before: the second one starts at `Large 25`.
    while (taskIds.length < taskCount) {
      const tasks = Array.from({ length: PAGE }, (_, at) => ({ title: `${name} ${taskIds.length + at}` }))
      taskIds.push(...(await ben.mutation(api.tasks.createMany, { tasks, projectId })))
    }
    // Both projects get the same 25 tasks at work, so the number of tasks is what sets them apart.
    for (const taskId of taskIds.slice(0, PAGE)) await (await machine.start(ben, { taskId })).report('working')
    return taskIds
  }

  await makeProject('Small', PAGE)
  const taskIds = await makeProject('Large', 1000)
  await page.getByRole('button', { name: 'Projects', exact: true }).click()
  const samples = { Large: [] as number[], Small: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    // Taking turns makes every opening a change from another view. Large goes first, so
    // `samples.Large[0]` is its very first opening.
    for (const name of ['Large', 'Small'] as const) samples[name].push(await timeToFirstPage(page, name))
  }
  const baseline = { name: 'of 25 tasks', value: percentile(samples.Small, 50) }
  const opening = { unit: 'ms', atMost: 300, baseline }
  report({
    name: 'first page of 1,000 tasks drawn, the first time',
    value: samples.Large[0] ?? Number.NaN,
    ...opening,
  })
  report({ name: 'first page of 1,000 tasks drawn, median', value: percentile(samples.Large, 50), ...opening })

  // The rounds above ended on Small.
  await timeToFirstPage(page, 'Large')
  // Waits for the count before each press, so that no press comes ahead of its page. From 25 to
  // 975 that makes 39 presses.
  for (let shown = PAGE; shown < taskIds.length; shown += PAGE) {
    await page.getByRole('status').getByText(`${shown} tasks shown`).waitFor()
    await page.locator('.board-paging button').click()
  }
  await page.getByText('1000 tasks shown').waitFor()
  const rename = async (round: number) => {
    await ben.mutation(api.tasks.update, { taskId: taskIds[500] as Id<'tasks'>, title: `Renamed ${round}.` })
    // Each round has its own title, which no earlier round can have left on the page.
    await page.waitForFunction((title) => document.body.textContent.includes(title), `Renamed ${round}.`)
  }
  let times: number[] = []
  const redrawn = await redrawnDuring(page, CARD, async () => (times = await timeEach(ROUNDS, rename)))
  report({
    name: 'cards of 1,000 redrawn for a change to one task',
    value: redrawn.length,
    unit: 'cards',
    atMost: 1,
    atLeast: 1,
  })
  report({ name: 'from that change to its card, median', value: percentile(times, 50), unit: 'ms', atMost: 100 })
})

/** From the press in the sidebar to the frame after the one that draws the cards. */
function timeToFirstPage(page: Page, name: string): Promise<number> {
  return page.getByRole('button', { name, exact: true }).evaluate(
    async (row: HTMLElement, { selector, title }) => {
      const start = performance.now()
      row.click()
      // Titles start with their project's name, so a card left over from the other board doesn't
      // end the wait.
      do await new Promise(requestAnimationFrame)
      while (!document.querySelector(selector)?.textContent.startsWith(title))
      await new Promise(requestAnimationFrame)
      return performance.now() - start
    },
    { selector: CARD, title: name },
  )
}
