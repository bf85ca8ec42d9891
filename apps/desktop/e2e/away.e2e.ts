import { join } from 'node:path'
import { api } from '@varlo/backend/api'
import { signUp } from '@varlo/backend/testing'
import { temporaryFolder } from '@varlo/bridge/testing/temporaryFolder'
import { expect, it } from 'vitest'
import { readLog } from '../../../stand-ins/testing'
import { channelNamed, messageList, openApp, openChannel, openTeam, passMinutes, shows } from './support'
import { pairWith } from './support/pairs'

interface BannerEvent {
  event: string
  id: string
  body?: string
}

const newLog = () => ({ VARLO_NOTIFY_LOG: join(temporaryFolder(), 'banners') })

/** The banners that the system lists. */
function listed({ VARLO_NOTIFY_LOG }: ReturnType<typeof newLog>): string[] {
  const events = readLog<BannerEvent>(VARLO_NOTIFY_LOG)
  const gone = new Set(events.filter(({ event }) => event === 'dismiss').map(({ id }) => id))
  return events.flatMap(({ event, id, body }) => (event === 'show' && !gone.has(id) ? [body ?? ''] : []))
}

it('leaves unread what comes to a conversation in front of an empty chair, and tells of it', async () => {
  const env = newLog()
  const { host, ana, ben } = await openTeam(['Ana'], { others: ['Ben'], env })
  const { page } = ana
  const { channelId } = await channelNamed(ben)
  const unread = async () => (await channelNamed(ana)).unread
  const ask = (body: string) => ben.mutation(api.messages.post, { channelId, body: `<@${ana.memberId}> ${body}` })
  await openChannel(page)
  await ask('Seen at once')
  await shows(page, 'Seen at once')
  await expect.poll(unread).toBe(0)

  await passMinutes(page, 5)
  await ask('Are you there?')
  await expect.poll(() => listed(env)).toEqual(['#general\n@Ana Are you there?'])
  await expect.poll(() => messageList(page).innerText()).toMatch(/Seen at once\s+New\s.*Are you there/s)
  expect(await unread()).toBe(1)
  await page.mouse.move(300, 300)
  await expect.poll(unread).toBe(0)
  await expect.poll(() => listed(env)).toEqual([])

  const bo = await signUp(host, 'Bo')
  const pairId = await pairWith(bo, ana)
  const unreadInPair = async () => (await ana.query(api.pairs.get, { pairId })).unread
  await page.getByRole('button', { name: 'All conversations' }).click()
  await page.getByRole('button', { name: /^Bo/ }).click()
  await bo.mutation(api.pairs.post, { pairId, text: 'Seen too' })
  await shows(page, 'Seen too')
  await expect.poll(unreadInPair).toBe(0)
  await passMinutes(page, 5)
  await bo.mutation(api.pairs.post, { pairId, text: 'Hello?' })
  await expect.poll(() => listed(env)).toEqual(['Pair\nHello?'])
  expect(await unreadInPair()).toBe(1)
  await page.keyboard.press('Shift')
  await expect.poll(unreadInPair).toBe(0)
  await expect.poll(() => listed(env)).toEqual([])
})

it('tells a computer that wakes up only of what was not read on another one meanwhile', async () => {
  const env = newLog()
  const { host, ana, ben } = await openTeam(['Ana'], { others: ['Ben'], env })
  const laptop = await openApp({ host, person: { name: ana.name, email: ana.email } })
  const { channelId } = await channelNamed(ben)
  const plans = await ben.mutation(api.channels.create, { name: 'plans' })
  const ask = (where: typeof channelId, body: string) =>
    ben.mutation(api.messages.post, { channelId: where, body: `<@${ana.memberId}> ${body}` })
  await ask(channelId, 'Before')
  await expect.poll(() => listed(env)).toEqual(['#general\n@Ana Before'])

  const network = ana.page.context()
  await network.setOffline(true)
  for (let number = 1; number <= 60; number++) await ask(channelId, `Question ${number}`)
  await openChannel(laptop.page)
  await laptop.page.getByRole('button', { name: 'Mark as read' }).click()
  await expect.poll(async () => (await channelNamed(ana)).unread).toBe(0)
  for (let number = 1; number <= 12; number++) await ask(plans, `Plan ${number}`)
  await network.setOffline(false)
  const newest = Array.from({ length: 10 }, (_, index) => `#plans\n@Ana Plan ${index + 3}`)
  await expect.poll(() => listed(env)).toEqual(newest)

  await openChannel(laptop.page, 'plans')
  await expect.poll(() => listed(env)).toEqual([])
})
