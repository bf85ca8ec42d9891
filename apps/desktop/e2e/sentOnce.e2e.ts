import { api } from '@varlo/backend/api'
import { pairMachine, startThread } from '@varlo/backend/testing'
import { expect, it } from 'vitest'
import { startGateway } from '../../../stand-ins/gateway/testing'
import { button, channelNamed, inShell, openChannel, openTeam, shows, threadButton } from './support'
import { inboxRow } from './support/inboxView'
import { roomSwitch } from './support/roomSwitch'

it('gives back to its writer alone what was sent while the room was away, also when another person signs in', async () => {
  const { ana, ben } = await openTeam(['Ana'], { others: ['Ben'] })
  const { page } = ana
  const room = await roomSwitch(page)
  await page.reload()
  const { channelId } = await channelNamed(ana)
  await ana.mutation(api.messages.post, { channelId, body: 'From before' })
  const box = await openChannel(page)
  await shows(page, 'From before')

  room.leave()
  await box.fill('Only Ana says so')
  await box.press('Enter')
  await box.press('ArrowUp')
  expect(await page.getByRole('textbox', { name: 'Edit message' }).count()).toBe(0)
  await button(page, 'Account').click()
  await page.getByRole('menuitem', { name: 'Sign out' }).click()
  room.comeBack()
  await page.getByLabel('Name').fill(ben.name)
  await page.getByLabel('Email').fill(ben.email)
  await page.keyboard.press('Enter')
  await inShell(page)
  expect(await (await openChannel(page)).inputValue()).toBe('')
  await page.waitForTimeout(3000)
  expect(await ana.query(api.messages.list, { channelId })).toMatchObject([{ body: 'From before' }])

  await ana.app.signIn({ name: ana.name, email: ana.email })
  await expect.poll(async () => (await openChannel(page)).inputValue()).toBe('Only Ana says so')
})

it('gives an agent each order once, and each answer only to its own question', async () => {
  const { ana, host } = await openTeam(['Ana'])
  const { page } = ana
  const room = await roomSwitch(page)
  await page.reload()

  const gateway = await startGateway()
  const agentId = await ana.mutation(api.agents.add, { name: 'Atlas', connection: 'a2a' })
  await ana.mutation(api.a2a.connect, { agentId, cardUrl: gateway.url })
  gateway.behaviour.onMessage = 'ask Take staging?'
  const taskId = await ana.mutation(api.tasks.create, { title: 'Release 2.4' })
  const { runId } = await ana.mutation(api.runs.start, { taskId, via: 'agent', agentId })
  const row = inboxRow(page, 'Release 2.4')
  const answer = row.getByRole('textbox', { name: 'Answer Atlas' })
  await answer.fill('yes')
  await page.reload()
  await expect.poll(() => answer.inputValue()).toBe('yes')
  gateway.behaviour.onMessage = 'ask Delete the old database?'
  await ana.mutation(api.runs.reply, { runId, text: 'production' })
  await row.getByText('Delete the old database?').waitFor()
  expect(await answer.inputValue()).toBe('')

  const machine = await pairMachine(host, ana)
  await startThread(machine, ana)
  const orders = async () => (await machine.take()).filter(({ type }) => type === 'send_thread_message')
  const box = page.getByRole('textbox', { name: 'Message Claude Code' })
  const openThread = async () => (await threadButton(page, 'Claude Code run')).click()
  await openThread()
  await box.fill('Deploy it')
  room.isHeard = false
  await box.press('Enter')
  await expect.poll(orders).toMatchObject([{ text: 'Deploy it' }])
  room.isHeard = true
  await page.reload()
  await openThread()
  await expect.poll(() => box.inputValue()).toBe('Deploy it')
  await box.press('Enter')
  await expect.poll(() => box.inputValue()).toBe('')
  expect(await orders()).toEqual([])
})
