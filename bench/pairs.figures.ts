import { api } from '@varlo/backend/api'
import { makeTeam, personCalled } from '@varlo/backend/testing'
import { it } from 'vitest'
import { button, openApp, openTeam } from '../apps/desktop/e2e/support'
import { pairBox, pairWith } from '../apps/desktop/e2e/support/pairs'
import { percentile, report, timeEach } from './figures'
import { nextKey, timeToOpen, whenPainted } from './painting'

const MESSAGES = 5000
const POSTS = 60
const OPENINGS = 7

it('a Pair of two teams', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { bodil } = await makeTeam(host, ['Bodil'], 'Kelp')
  const pairId = await pairWith(ana, bodil)
  await ana.app.quit()
  for (let number = 1; number <= MESSAGES; number++) {
    await (number % 3 === 0 ? ana : bodil).mutation(api.pairs.post, { pairId, text: `The **tides** of day ${number}.` })
  }
  for (const reader of [ana, bodil]) await reader.mutation(api.pairs.markRead, { pairId, seq: Number.MAX_SAFE_INTEGER })
  const [bodils] = await Promise.all([openApp({ host, person: personCalled('Bodil') }), ana.app.start()])
  for (const page of [ana.page, bodils.page]) await button(page, 'All conversations').click()

  const openings: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    await button(ana.page, 'Inbox').click()
    await ana.page.locator('.inbox-says').waitFor()
    openings.push(await timeToOpen(ana.page, 'Bodil', `day ${MESSAGES}.`))
  }
  report({ name: `opening a Pair of ${MESSAGES} messages`, value: percentile(openings, 50), unit: 'ms', atMost: 300 })

  await timeToOpen(bodils.page, 'Ana', `day ${MESSAGES}.`)
  const samples: number[] = []
  for (let post = 0; post < POSTS; post++) {
    await pairBox(ana.page).fill(`Post ${post}.`)
    const pressed = await nextKey(ana.page)
    const seen = await whenPainted(bodils.page, '.row-list', `Post ${post}.`)
    await ana.page.keyboard.press('Enter')
    samples.push((await seen()) - (await pressed()).pressedAt)
    await ana.page.locator('.composer-input:placeholder-shown').waitFor()
  }
  const alone = await timeEach(POSTS, () => ana.mutation(api.pairs.post, { pairId, text: 'Alone' }))
  report({
    name: "post to sight in the other team's window, p95",
    value: percentile(samples, 95),
    unit: 'ms',
    atMost: 50,
    baseline: { name: "the room's answer to a post", value: percentile(alone, 95) },
  })
}, 600_000)
