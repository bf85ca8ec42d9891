/*
 * Times two waits that agents bring: how long a posted mention takes to reach an agent's HTTP
 * endpoint, and how long the Agents page takes to draw a full list. The first test runs once over
 * a webhook and once over an agent card, against a local server whose handler settles the promise
 * that the current round awaits. The second clicks and keeps time inside the page itself, so the
 * trip between test and browser stays out of its samples.
 */
import { api } from '@varlo/backend/api'
import { makeTeam } from '@varlo/backend/testing'
import { expect, it } from 'vitest'
import { openHost, openSettings, openTeam } from '../apps/desktop/e2e/support'
import { serveRoutes } from '../stand-ins/shared/jsonServer'
import { percentile, report, timeEach } from './figures'

const MENTIONS = 100
const AGENTS = 100
const OPENINGS = 7

it.each(['webhook', 'gateway'])(
  'a mention on its way to a %s',
  async (way) => {
    const { ana } = await makeTeam(await openHost(), ['Ana'])
    let onArrival = () => {}
    const url: string = await serveRoutes({}, ({ method }) => {
      // A GET is answered with the card, whose `url` points back to this same server, so that the
      // messages arrive here as well.
      if (method === 'GET') return { json: { name: 'Atlas', url } }
      onArrival()
      return { json: { result: { kind: 'message', parts: [{ text: 'Noted.' }] } } }
    })
    const agentId = await ana.mutation(api.agents.add, { name: 'Atlas', connection: 'http' })
    if (way === 'webhook') await ana.mutation(api.webhooks.set, { agentId, url, key: 'key' })
    else await ana.mutation(api.a2a.connect, { agentId, cardUrl: url })
    // Takes the last member for the agent, which holds as long as the list ends with the one just
    // added.
    const agent = async () => (await ana.query(api.teams.members, {})).at(-1)
    await expect.poll(async () => (await agent())?.reach, { timeout: 10_000 }).toBeTruthy()
    const body = `<@${(await agent())?.memberId}> status?`
    const channelId = (await ana.query(api.channels.list, {}))[0]?.channelId ?? expect.fail()

    const samples: number[] = []
    for (let round = 0; round < MENTIONS; round++) {
      const start = performance.now()
      const arrived = new Promise<number>((resolve) => {
        // Set before the post, as the request may come in before the mutation's own answer does.
        // The time is taken on arrival, so waiting for that answer adds nothing to it.
        onArrival = () => resolve(performance.now() - start)
      })
      await ana.mutation(api.messages.post, { channelId, body })
      samples.push(await arrived)
      // The next one mustn't queue behind this one's answer.
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
    const plain = await timeEach(MENTIONS, () => ana.mutation(api.messages.post, { channelId, body: 'status?' }))
    report({
      name: `a mention until the agent's ${way} has it, p95`,
      value: percentile(samples, 95),
      unit: 'ms',
      atMost: 100,
      baseline: { name: 'a post to nobody', value: percentile(plain, 95) },
    })
  },
  300_000,
)

it('the Agents page', async () => {
  const { ana } = await openTeam(['Ana'])
  await timeEach(AGENTS, (index) => ana.mutation(api.agents.add, { name: `Agent ${index}`, connection: 'mcp' }))
  const settings = await openSettings(ana.page, 'Agents')
  const samples: number[] = []
  for (let round = 0; round < OPENINGS; round++) {
    await settings.getByRole('button', { name: 'Chat', exact: true }).click()
    // The list has to be gone first, or the count below would be met at once by the rows of the
    // round before.
    await settings.locator('.agents').waitFor({ state: 'detached' })
    const sample = settings
      .getByRole('button', { name: 'Agents', exact: true })
      .evaluate(async (element: HTMLElement, count) => {
        const start = performance.now()
        element.click()
        do await new Promise(requestAnimationFrame)
        while (document.querySelectorAll('.agents-list > li').length < count)
        // A frame callback runs before its frame is painted, so one more task puts the end of the
        // measurement behind the paint.
        await new Promise((resolve) => setTimeout(resolve))
        return performance.now() - start
      }, AGENTS)
    samples.push(await sample)
  }
  report({
    name: `opening the Agents page with ${AGENTS} agents`,
    value: percentile(samples, 50),
    unit: 'ms',
    atMost: 300,
  })
}, 300_000)
