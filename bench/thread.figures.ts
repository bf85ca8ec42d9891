import { setTimeout as sleep } from 'node:timers/promises'
import { api } from '@varlo/backend/api'
import { pairMachine, startThread } from '@varlo/backend/testing'
import type { ThreadItem } from '@varlo/protocol'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import {
  appWithT3,
  button,
  conversation,
  machineWithT3,
  openTeam,
  shows,
  threadButton,
} from '../apps/desktop/e2e/support'
import { startT3 } from '../stand-ins/t3/testing'
import { percentile, report } from './figures'
import { whenPainted } from './painting'

const ANSWER =
  'The quote takes `vehicles[0]`, so the **total** comes out short:\n\n- one car\n- two cars and a trailer\n\n'

it('an item on its way from T3 Code to a watcher, and a large diff', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { t3, machineId } = await machineWithT3(host, ana)
  const { page } = ana
  await ana.mutation(api.runs.start, {
    machineId,
    harness: 'claude-code',
    via: 'thread',
    title: 'Fares',
    prompt: 'say Ready',
  })
  await (await threadButton(page, 'Fares')).click()
  await shows(conversation(page), /^Ready$/)
  const [thread = expect.fail()] = t3.threads.values()
  const samples: number[] = []
  for (let index = 0; index < 40; index++) {
    const painted = await whenPainted(page, '.thread-blocks > :last-child', `Item ${index}.`)
    const start = performance.timeOrigin + performance.now()
    thread.add({ type: 'assistant_message', text: `${ANSWER}Item ${index}.` })
    samples.push((await painted()) - start)
  }
  const baseline = { name: 'the flush', value: 250 }
  report({ name: 'from T3 Code to the paint, p95', value: percentile(samples, 95), unit: 'ms', atMost: 400, baseline })

  thread.say(`edit big.ts ${'const fare = priceOf(pass, vehicle)\n'.repeat(20_000)}`)
  await button(page, 'Show diff').waitFor()
  await sleep(500)
  const longest = await longestFrame(page, async () => {
    await button(page, 'Show diff').click()
    await page.locator('.thread-diff').waitFor()
    await scrollThrough(page, '.thread-diff')
  })
  report({ name: 'a diff of 600,000 bytes, longest frame', value: longest, unit: 'ms', atMost: 100 })
})

it('a thread of 3,000 items', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { page } = ana
  const machine = await pairMachine(host, ana)
  const thread = await startThread(machine, ana, { title: 'Long' })
  const itemOf = (order: number): ThreadItem => {
    const content =
      order % 3 === 1
        ? ({ kind: 'tool', tool: 'command', title: 'npm test' } as const)
        : ({ kind: 'message', role: 'assistant' } as const)
    return { itemId: `item-${order}`, order, text: `${ANSWER}Item ${order}.`, ...content }
  }
  for (let from = 0; from < 3000; from += 250)
    await thread.show(Array.from({ length: 250 }, (_, index) => itemOf(from + index)))
  const open = await (await threadButton(page, 'Long')).elementHandle()
  await sleep(3000)
  const painted = await whenPainted(page, '.thread-blocks', 'Item 2999.')
  const start = await open?.evaluate(
    (element: HTMLElement) => [performance.timeOrigin + performance.now(), element.click()][0],
  )
  report({
    name: 'the end of its first 80 items shows',
    value: (await painted()) - (start ?? 0),
    unit: 'ms',
    atMost: 300,
  })

  while (await page.evaluate(() => document.querySelector('.thread-hint button') !== null)) {
    await page.evaluate(() => document.querySelector<HTMLElement>('.thread-hint button')?.click())
    await sleep(100)
  }
  await sleep(1000)
  const longest = await longestFrame(page, () => scrollThrough(page, '.thread-scroller'))
  report({ name: 'scrolling all of them, longest frame', value: longest, unit: 'ms', atMost: 50 })
})

it('a search among 2,000 threads of this computer', async () => {
  const t3 = await startT3()
  const first = t3.addThread('First')
  for (let index = 1; index < 2000; index++) {
    const record = { ...first.record, id: `t${index}`, title: `Sailing ${index} of ferry ${index % 37}` }
    t3.threads.set(record.id, Object.create(first, { record: { value: record } }))
  }
  const { app } = await appWithT3(t3)
  await button(app.page, 'Settings').click()
  const box = app.page.getByLabel('Search T3 Code threads')
  await box.scrollIntoViewIfNeeded()
  const samples = await box.evaluate(async (input: HTMLInputElement) => {
    const type = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set
    const times: number[] = []
    for (const words of ['ferry 12 sailing', '199 of ferry', 'shop 7 3 1']) {
      for (let length = 0; length <= words.length; length++) {
        await new Promise((resolve) => setTimeout(resolve, 60))
        const start = performance.now()
        type?.call(input, words.slice(0, length))
        input.dispatchEvent(new Event('input', { bubbles: true }))
        await Promise.resolve()
        input.getBoundingClientRect()
        times.push(performance.now() - start)
      }
    }
    return times
  })
  const baseline = { name: 'median', value: percentile(samples, 50) }
  report({
    name: 'a key until the list is laid out, p95',
    value: percentile(samples, 95),
    unit: 'ms',
    atMost: 16,
    baseline,
  })
})

async function longestFrame(page: Page, work: () => Promise<unknown>): Promise<number> {
  const frames = await page.evaluateHandle(() => {
    const seen = { last: performance.now(), longest: 0 }
    requestAnimationFrame(function next() {
      seen.longest = Math.max(seen.longest, performance.now() - seen.last)
      seen.last = performance.now()
      requestAnimationFrame(next)
    })
    return seen
  })
  await work()
  return frames.evaluate(({ longest }) => longest)
}

function scrollThrough(page: Page, selector: string): Promise<void> {
  return page.locator(selector).evaluate(async (box) => {
    for (let step = 0; step <= 300; step++) {
      box.scrollTop = (box.scrollHeight * step) / 300
      await new Promise(requestAnimationFrame)
    }
  })
}
