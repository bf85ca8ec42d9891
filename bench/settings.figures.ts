import { pairMachine } from '@varlo/backend/testing'
import type { Locator } from 'playwright-core'
import { it } from 'vitest'
import { button, openSettings, openTeam } from '../apps/desktop/e2e/support'
import { percentile, report } from './figures'

const MACHINES = 50
const TERMINALS_EACH = 4

it('the pages of Settings', async () => {
  const { host, ana } = await openTeam(['Ana'])
  const settings = await openSettings(ana.page, 'Members')
  const nav = settings.getByRole('navigation')
  const firstOpenings: number[] = []
  for (const name of (await nav.getByRole('button').allInnerTexts()).filter((name) => name !== 'Members')) {
    firstOpenings.push(await timePress(button(nav, name), '.settings-pane h1', name))
  }
  const baseline = { name: 'the median page', value: percentile(firstOpenings, 50) }
  report({
    name: 'first opening of a page, slowest',
    value: percentile(firstOpenings, 100),
    unit: 'ms',
    atMost: 150,
    baseline,
  })

  for (let count = 0; count < MACHINES; count++) {
    const machine = await pairMachine(host, ana, { name: `machine-${count}` })
    for (let started = 0; started < TERMINALS_EACH; started++) await machine.start(ana)
  }
  const openings: number[] = []
  for (let round = 0; round < 5; round++) {
    await button(nav, 'Members').click()
    openings.push(await timePress(button(nav, 'Machines'), '.going-row', 'started by Ana'))
  }
  report({
    name: 'Machines with 50 machines and 200 terminals, slowest',
    value: percentile(openings, 100),
    unit: 'ms',
    atMost: 300,
  })
})

/** From the press to the frame that shows the words. */
function timePress(control: Locator, selector: string, words: string): Promise<number> {
  return control.evaluate(
    async (element: HTMLElement, wanted) => {
      const pressedAt = performance.now()
      element.click()
      do await new Promise(requestAnimationFrame)
      while (!document.querySelector(wanted.selector)?.textContent?.includes(wanted.words))
      await new Promise((resolve) => setTimeout(resolve))
      return performance.now() - pressedAt
    },
    { selector, words },
  )
}
